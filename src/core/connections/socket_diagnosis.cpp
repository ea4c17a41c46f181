#include <cstring>
#include <optional>
#include <span>

#include <linux/filter.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/files/descriptor.h"
#include "core/connections/core_sockets.h"

namespace core {
namespace {

struct Request {
  nlmsghdr Header{};
  inet_diag_req_v2 Body{};
};

Request requestFor(int type, int flags, int family) {
  Request request;
  request.Header = {.nlmsg_len = sizeof request,
                    .nlmsg_type = static_cast<std::uint16_t>(type),
                    .nlmsg_flags = static_cast<std::uint16_t>(NLM_F_REQUEST | flags),
                    .nlmsg_seq = 0,
                    .nlmsg_pid = 0};
  request.Body.sdiag_family = static_cast<std::uint8_t>(family);
  request.Body.sdiag_protocol = IPPROTO_TCP;
  request.Body.idiag_states =
      1U << TCP_ESTABLISHED | 1U << TCP_CLOSE_WAIT | 1U << TCP_FIN_WAIT1 | 1U << TCP_FIN_WAIT2;
  return request;
}

// Calls `use` for each socket of the kernel's answer, with the attributes behind it. Returns its error as
// errno, or 0.
template <class Use>
int ask(const Request& request, const Use& use) {
  const Descriptor socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  if (!socket || ::send(socket.Get(), &request, sizeof request, 0) < 0) return errno;
  alignas(nlmsghdr) char buffer[32 * 1024];
  for (;;) {
    const ssize_t got = ::recv(socket.Get(), buffer, sizeof buffer, 0);
    if (got < 0) return errno;
    auto left = static_cast<unsigned>(got);
    for (auto* message = reinterpret_cast<nlmsghdr*>(buffer); NLMSG_OK(message, left);
         message = NLMSG_NEXT(message, left)) {
      if (message->nlmsg_type == NLMSG_DONE) return 0;
      if (message->nlmsg_type == NLMSG_ERROR) return -static_cast<nlmsgerr*>(NLMSG_DATA(message))->error;
      auto* socket = static_cast<inet_diag_msg*>(NLMSG_DATA(message));
      const std::span attributes(reinterpret_cast<char*>(socket + 1), NLMSG_PAYLOAD(message, sizeof *socket));
      use(*socket, attributes);
    }
  }
}

net::Endpoint endpointFrom(int family, const std::uint32_t* address, std::uint16_t port) {
  const std::size_t size = family == AF_INET ? 4 : 16;
  return {net::Ip::FromBytes({reinterpret_cast<const char*>(address), size}), ntohs(port)};
}

int destroy(int family, const inet_diag_sockid& socket) {
  Request request = requestFor(SOCK_DESTROY, NLM_F_ACK, family);
  request.Body.id = socket;
  return ask(request, [](const inet_diag_msg&, auto) {});
}

// Returns nullopt if the kernel hasn't told it.
std::optional<tcp_info> infoIn(std::span<char> attributes) {
  auto left = static_cast<unsigned short>(attributes.size());
  for (auto* one = reinterpret_cast<rtattr*>(attributes.data()); RTA_OK(one, left);
       one = RTA_NEXT(one, left)) {
    if (one->rta_type != INET_DIAG_INFO) continue;
    tcp_info info{};
    std::memcpy(&info, RTA_DATA(one), std::min<std::size_t>(sizeof info, RTA_PAYLOAD(one)));
    return info;
  }
  return std::nullopt;
}

// Tries it with a connection to itself.
bool canDestroy() {
  const Descriptor listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const Descriptor client(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in there{};
  sockaddr_in here{};
  socklen_t size = sizeof there;
  there.sin_family = AF_INET;
  there.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (::bind(listener.Get(), reinterpret_cast<sockaddr*>(&there), size) != 0 ||
      ::listen(listener.Get(), 1) != 0 ||
      ::getsockname(listener.Get(), reinterpret_cast<sockaddr*>(&there), &size) != 0 ||
      ::connect(client.Get(), reinterpret_cast<sockaddr*>(&there), size) != 0 ||
      ::getsockname(client.Get(), reinterpret_cast<sockaddr*>(&here), &size) != 0)
    return false;
  inet_diag_sockid id{};
  id.idiag_sport = here.sin_port;
  id.idiag_dport = there.sin_port;
  id.idiag_src[0] = here.sin_addr.s_addr;
  id.idiag_dst[0] = there.sin_addr.s_addr;
  std::ranges::fill(id.idiag_cookie, INET_DIAG_NOCOOKIE);
  return destroy(AF_INET, id) == 0;
}

Result<void> endIf(
    const std::function<bool(const inet_diag_msg& socket, const net::Endpoint& peer)>& isMeant) {
  for (const int family : {AF_INET, AF_INET6}) {
    std::vector<inet_diag_sockid> meant;
    const auto look = [&](const inet_diag_msg& socket, auto) {
      if (isMeant(socket, endpointFrom(family, socket.id.idiag_dst, socket.id.idiag_dport)))
        meant.push_back(socket.id);
    };
    if (const int error = ask(requestFor(SOCK_DIAG_BY_FAMILY, NLM_F_DUMP, family), look))
      return Fail("the kernel doesn't list the connections: {}", std::strerror(error));
    for (const inet_diag_sockid& socket : meant)
      if (const int error = destroy(family, socket); error && error != ENOENT)
        return Fail("the kernel doesn't end a connection: {}", std::strerror(error));
  }
  return {};
}

class Diagnosis : public CoreSockets {
 public:
  Result<void> EndIf(const std::function<bool(const Connection&)>& isMeant) const override {
    return endIf([&](const inet_diag_msg& socket, const net::Endpoint& peer) {
      return isMeant({.Port = ntohs(socket.id.idiag_sport), .Path = "", .From = peer});
    });
  }

  Result<void> Filter(const std::map<std::int64_t, DatagramFilter>&) const override {
    return Fail("this machine lets the panel end only connections over TCP");
  }

  Result<void> Retire(const net::Endpoint&) const override { return Filter({}); }

  std::string Obstacle() const override { return "onlyTcp"; }
};

}  // namespace

std::unique_ptr<CoreSockets> DiagnoseSockets() {
  if (!canDestroy()) return nullptr;
  return std::make_unique<Diagnosis>();
}

Result<std::set<net::Endpoint>> EndAtProxies(const std::set<net::Endpoint>& visitors) {
  std::set<net::Endpoint> found;
  TRY(endIf([&](const inet_diag_msg& socket, const net::Endpoint& peer) {
    const bool isMeant = socket.idiag_uid != 0 && socket.idiag_uid != ::geteuid() && visitors.contains(peer);
    if (isMeant) found.insert(peer);
    return isMeant;
  }));
  return found;
}

Result<std::unordered_map<net::Endpoint, std::chrono::milliseconds>> SilenceByPeer() {
  std::unordered_map<net::Endpoint, std::chrono::milliseconds> silences;
  for (const int family : {AF_INET, AF_INET6}) {
    Request request = requestFor(SOCK_DIAG_BY_FAMILY, NLM_F_DUMP, family);
    request.Body.idiag_states = 1U << TCP_ESTABLISHED;
    request.Body.idiag_ext = 1U << (INET_DIAG_INFO - 1);
    const auto look = [&](const inet_diag_msg& socket, std::span<char> attributes) {
      const auto info = infoIn(attributes);
      if (!info) return;
      // Whoever only downloads acknowledges what was sent to him.
      const auto acknowledged = std::max(info->tcpi_last_data_sent, info->tcpi_last_ack_recv);
      silences[endpointFrom(family, socket.id.idiag_dst, socket.id.idiag_dport)] =
          std::chrono::milliseconds(std::min(info->tcpi_last_data_recv, acknowledged));
    };
    if (const int error = ask(request, look))
      return Fail("the kernel doesn't list the connections: {}", std::strerror(error));
  }
  return silences;
}

}  // namespace core
