#include "net/io/udp_socket.h"

#include <cerrno>
#include <cstring>

#include <netinet/udp.h>
#include <sys/socket.h>

#include "net/io/socket_address.h"

namespace net {
namespace {

constexpr int messagesPerRound = 16;  // then the loop's other sockets and timers have their turn
constexpr std::size_t largestMessage = 65536;
constexpr std::size_t largestPayload = 65507;
constexpr std::size_t mostSegments = 64;
constexpr int kernelBufferSize = 4 << 20;
constexpr int smallBufferSize = 128 << 10;

// Room for a local address and a segment size.
struct Control {
  alignas(cmsghdr) char bytes[CMSG_SPACE(sizeof(in6_pktinfo)) + CMSG_SPACE(sizeof(int))];
};

// What one recvmmsg fills. A message is one datagram, or several of one sender that the kernel has joined.
struct Inbox {
  mmsghdr headers[messagesPerRound];
  iovec parts[messagesPerRound];
  SocketAddress senders[messagesPerRound];
  Control controls[messagesPerRound];
  char bytes[messagesPerRound][largestMessage];

  int Fill(int socket) {
    for (int i = 0; i < messagesPerRound; ++i) {
      parts[i] = {bytes[i], largestMessage};
      headers[i].msg_hdr = {&senders[i], sizeof senders[i], &parts[i], 1, &controls[i], sizeof controls[i]};
    }
    return recvmmsg(socket, headers, messagesPerRound, 0, nullptr);
  }
};

// All sockets of a loop share one, so that a socket costs no buffer of its own.
Inbox& inboxOfThisThread() {
  thread_local const auto inbox = std::make_unique_for_overwrite<Inbox>();
  return *inbox;
}

template <class Value>
std::optional<Value> readControl(msghdr& message, int level, int type) {
  for (cmsghdr* item = CMSG_FIRSTHDR(&message); item; item = CMSG_NXTHDR(&message, item)) {
    if (item->cmsg_level != level || item->cmsg_type != type) continue;
    Value value;
    std::memcpy(&value, CMSG_DATA(item), sizeof value);
    return value;
  }
  return {};
}

template <class Value>
void addControl(msghdr& message, int level, int type, const Value& value) {
  auto* item = reinterpret_cast<cmsghdr*>(static_cast<char*>(message.msg_control) + message.msg_controllen);
  item->cmsg_len = CMSG_LEN(sizeof value);
  item->cmsg_level = level;
  item->cmsg_type = type;
  std::memcpy(CMSG_DATA(item), &value, sizeof value);
  message.msg_controllen += CMSG_SPACE(sizeof value);
}

std::optional<Ip> destinationOf(msghdr& message) {
  if (const auto info = readControl<in6_pktinfo>(message, IPPROTO_IPV6, IPV6_PKTINFO))
    return Ip::FromBytes({reinterpret_cast<const char*>(&info->ipi6_addr), 16});
  if (const auto info = readControl<in_pktinfo>(message, IPPROTO_IP, IP_PKTINFO))
    return Ip::FromBytes({reinterpret_cast<const char*>(&info->ipi_addr), 4});
  return {};
}

void addSource(msghdr& message, const Ip& source) {
  const SocketAddress address = SocketAddress::Of({source});
  if (source.IsV4())
    addControl(message, IPPROTO_IP, IP_PKTINFO, in_pktinfo{.ipi_spec_dst = address.V4.sin_addr});
  else addControl(message, IPPROTO_IPV6, IPV6_PKTINFO, in6_pktinfo{.ipi6_addr = address.V6.sin6_addr});
}

bool setUdpOption(const Descriptor& socket, int level, int name, int value) {
  return setsockopt(socket.Get(), level, name, &value, sizeof value) == 0;
}

// The socket works without any of these, only slower. A privileged process may exceed the system's limits.
void tune(const Descriptor& socket) {
  setUdpOption(socket, SOL_UDP, UDP_GRO, 1);
  if (!setUdpOption(socket, SOL_SOCKET, SO_RCVBUFFORCE, kernelBufferSize))
    setUdpOption(socket, SOL_SOCKET, SO_RCVBUF, kernelBufferSize);
  if (!setUdpOption(socket, SOL_SOCKET, SO_SNDBUFFORCE, kernelBufferSize))
    setUdpOption(socket, SOL_SOCKET, SO_SNDBUF, kernelBufferSize);
}

bool reportDestinations(const Descriptor& socket, const Ip& local) {
  if (local.IsV4()) return setUdpOption(socket, IPPROTO_IP, IP_PKTINFO, 1);
  return setUdpOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 0) &&
         setUdpOption(socket, IPPROTO_IPV6, IPV6_RECVPKTINFO, 1);
}

}  // namespace

Result<std::unique_ptr<UdpSocket>> UdpSocket::Open(Loop& loop, const Endpoint& local, Hooks hooks) {
  SocketAddress address = SocketAddress::Of(local);
  socklen_t size = address.Size();
  Descriptor socket(::socket(address.Any.sa_family, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!socket && errno == EAFNOSUPPORT && local.Ip == Ip{})
    return Open(loop, {Ip::FromBytes({"\0\0\0\0", 4}), local.Port}, std::move(hooks));
  if (!socket || !reportDestinations(socket, local.Ip) || bind(socket.Get(), &address.Any, size) != 0 ||
      getsockname(socket.Get(), &address.Any, &size) != 0) {
    const char* const reason = std::strerror(errno);
    return Fail("listen udp {}: {}", local.Text(), reason);
  }
  tune(socket);

  std::unique_ptr<UdpSocket> opened(
      new UdpSocket(loop, std::move(socket), EndpointOf(address.Any), std::move(hooks)));
  TRY(opened->watch_.Wait(Watch::For::Reading));
  return opened;
}

UdpSocket::UdpSocket(Loop& loop, Descriptor socket, const Endpoint& local, Hooks hooks)
    : socket_(std::move(socket)),
      local_(local),
      hooks_(std::move(hooks)),
      kernelSplits_(setUdpOption(socket_, SOL_UDP, UDP_SEGMENT, 0)),
      watch_(loop, socket_.Get(), [this] { receive(); }) {}

void UdpSocket::ForbidFragments() {
  setUdpOption(socket_, IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_PROBE);
  setUdpOption(socket_, IPPROTO_IPV6, IPV6_MTU_DISCOVER, IPV6_PMTUDISC_PROBE);
}

void UdpSocket::ShrinkBuffers() {
  setUdpOption(socket_, SOL_SOCKET, SO_RCVBUF, smallBufferSize);
  setUdpOption(socket_, SOL_SOCKET, SO_SNDBUF, smallBufferSize);
}

void UdpSocket::Send(const Path& path, std::string_view datagram) { transmit(path, datagram, 0); }

void UdpSocket::SendSegments(const Path& path, std::string_view datagrams, std::size_t size) {
  if (size == 0 || size > largestPayload) return;
  const std::size_t perCall = std::min(mostSegments, largestPayload / size) * size;
  for (std::size_t at = 0; at < datagrams.size(); at += perCall) {
    const std::string_view run = datagrams.substr(at, perCall);
    if (kernelSplits_ && run.size() > size) {
      // The kernel refuses to split for some devices and routes, and if a segment would need fragments.
      const int error = transmit(path, run, size);
      if (error != EIO && error != EINVAL && error != EMSGSIZE) continue;
    }
    for (std::size_t from = 0; from < run.size(); from += size) Send(path, run.substr(from, size));
  }
}

void UdpSocket::receive() {
  Inbox& inbox = inboxOfThisThread();
  const int count = inbox.Fill(socket_.Get());
  for (int i = 0; i < count; ++i) {
    msghdr& message = inbox.headers[i].msg_hdr;
    if (message.msg_flags & MSG_TRUNC) continue;
    const Path path{{destinationOf(message).value_or(local_.Ip), local_.Port},
                    EndpointOf(inbox.senders[i].Any)};
    std::span<char> rest(inbox.bytes[i], inbox.headers[i].msg_len);
    const std::size_t size = readControl<int>(message, SOL_UDP, UDP_GRO).value_or(largestMessage);
    for (; size > 0 && rest.size() > size; rest = rest.subspan(size)) hooks_.Received(path, rest.first(size));
    hooks_.Received(path, rest);
  }
  if (count > 0) hooks_.BatchEnded();
}

// Returns 0 or the system's error number. A `segmentSize` of 0 sends the bytes as one datagram.
int UdpSocket::transmit(const Path& path, std::string_view bytes, std::uint16_t segmentSize) {
  SocketAddress remote = SocketAddress::Of(path.Remote);
  iovec part{const_cast<char*>(bytes.data()), bytes.size()};
  Control control{};
  msghdr message{&remote, remote.Size(), &part, 1, &control, 0};
  if (!path.Local.Ip.IsUnspecified()) addSource(message, path.Local.Ip);
  if (segmentSize > 0) addControl(message, SOL_UDP, UDP_SEGMENT, segmentSize);
  return sendmsg(socket_.Get(), &message, 0) < 0 ? errno : 0;
}

}  // namespace net
