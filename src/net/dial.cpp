#include "net/dial.h"

#include <cstring>

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "base/text/host_port.h"
#include "base/text/text.h"

namespace net {
namespace {

constexpr std::chrono::milliseconds shortestTry(2000);

std::string errorText(int number) { return LowerAscii(strerrordesc_np(number)); }

int connectTo(int descriptor, const Address& address, std::uint16_t port) {
  if (address.Bytes.size() == 4) {
    sockaddr_in target = {.sin_family = AF_INET, .sin_port = htons(port)};
    std::memcpy(&target.sin_addr, address.Bytes.data(), 4);
    return connect(descriptor, reinterpret_cast<const sockaddr*>(&target), sizeof target);
  }
  sockaddr_in6 target = {.sin6_family = AF_INET6, .sin6_port = htons(port)};
  std::memcpy(&target.sin6_addr, address.Bytes.data(), 16);
  return connect(descriptor, reinterpret_cast<const sockaddr*>(&target), sizeof target);
}

Result<Descriptor> dialAddress(const Context& context, const Address& address, std::uint16_t port) {
  PendingDial dial = TRY(PendingDial::Begin(address, port));
  TRY(Wrap(WaitFor(context, dial.Socket, POLLOUT), "{}", dial.Name));
  TRY(dial.Outcome());
  return std::move(dial.Socket);
}

// A dead address must leave time for the next one.
Context shareOfTime(const Context& context, std::size_t tries) {
  if (tries == 1) return context;
  return context.WithTimeout(std::max(context.Remaining() / static_cast<int>(tries), shortestTry));
}

}  // namespace

Result<PendingDial> PendingDial::Begin(const Address& address, std::uint16_t port) {
  const int family = address.Bytes.size() == 4 ? AF_INET : AF_INET6;
  PendingDial dial{"dial tcp " + JoinHostPort(address.Text(), port),
                   Descriptor(::socket(family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0))};
  if (!dial.Socket) return Fail("{}: socket: {}", dial.Name, errorText(errno));
  const int on = 1;
  setsockopt(dial.Socket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  setsockopt(dial.Socket.Get(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
  if (connectTo(dial.Socket.Get(), address, port) != 0 && errno != EINPROGRESS)
    return Fail("{}: connect: {}", dial.Name, errorText(errno));
  return dial;
}

Result<void> PendingDial::Outcome() const {
  int failure = 0;
  socklen_t size = sizeof failure;
  getsockopt(Socket.Get(), SOL_SOCKET, SO_ERROR, &failure, &size);
  if (failure) return Fail("{}: connect: {}", Name, errorText(failure));
  return {};
}

int PollTime(const Context& context) {
  return static_cast<int>(std::min<std::int64_t>(context.Remaining().count(), 3'600'000));
}

Result<void> WaitFor(const Context& context, const Descriptor& socket, short events) {
  const Descriptor bell(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  const auto watch = context.OnCancel([&] { eventfd_write(bell.Get(), 1); });
  pollfd waiting[] = {{socket.Get(), events, 0}, {bell.Get(), POLLIN, 0}};
  while (!context.Ended()) {
    poll(waiting, 2, PollTime(context));
    if (waiting[0].revents) return {};
  }
  return context.Check();
}

Result<Descriptor> Dial(const Context& context, const std::string& host, std::uint16_t port, Reach reach) {
  const std::vector<Address> addresses = TRY(Resolve(context, host));
  std::optional<Error> refused, failed;
  for (std::size_t i = 0; i < addresses.size(); ++i) {
    if (reach == Reach::Public && IsBlockedIP(addresses[i])) {
      refused =
          Error{fmt::format("blocked private/internal address {}", addresses[i].Text()), {&PrivateAddress}};
      continue;
    }
    auto socket = dialAddress(shareOfTime(context, addresses.size() - i), addresses[i], port);
    if (socket || context.Ended()) return socket;
    failed = socket.error();
  }
  if (refused && failed) {
    refused->Text += "; " + failed->Text;
    refused->Kinds.insert(refused->Kinds.end(), failed->Kinds.begin(), failed->Kinds.end());
  }
  if (refused) return tl::unexpected(*std::move(refused));
  if (failed) return tl::unexpected(*std::move(failed));
  return Fail("no usable address for {}", host);
}

}  // namespace net
