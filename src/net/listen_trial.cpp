#include "net/listen_trial.h"

#include <cstring>
#include <memory>

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/c_library.h"

namespace net {
namespace {

// Returns errno, or 0 on success.
int tryListen(const addrinfo& where) {
  const int socket = ::socket(where.ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (socket < 0) return errno;
  const int on = 1;
  ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  const bool listens = ::bind(socket, where.ai_addr, where.ai_addrlen) == 0 && ::listen(socket, 1) == 0;
  const int error = listens ? 0 : errno;
  ::close(socket);
  return error;
}

// Binds all IPv4 addresses. If `port` is 0, it becomes the one that the system has chosen.
Result<Descriptor> bindShared(int type, std::int64_t& port) {
  const auto refusal = [&] { return Fail("listen 0.0.0.0:{}: {}", port, std::strerror(errno)); };
  Descriptor socket(::socket(AF_INET, type | SOCK_CLOEXEC, 0));
  if (!socket) return refusal();
  const int on = 1;
  for (const int option : {SO_REUSEADDR, SO_REUSEPORT})
    ::setsockopt(socket.Get(), SOL_SOCKET, option, &on, sizeof on);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  socklen_t size = sizeof address;
  auto* where = reinterpret_cast<sockaddr*>(&address);
  if (::bind(socket.Get(), where, size) != 0 || ::getsockname(socket.Get(), where, &size) != 0)
    return refusal();
  port = ntohs(address.sin_port);
  return socket;
}

}  // namespace

Result<void> TryListen(const std::string& address, std::int64_t port) {
  addrinfo wanted{};
  wanted.ai_flags = AI_PASSIVE | AI_NUMERICHOST | AI_NUMERICSERV;
  wanted.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  const std::string service = std::to_string(port);
  if (const int error =
          ::getaddrinfo(address.empty() ? nullptr : address.c_str(), service.c_str(), &wanted, &found))
    return Fail("listen {}: {}", address, ::gai_strerror(error));
  const Owned<addrinfo, ::freeaddrinfo> owner(found);

  for (const addrinfo* next = found; next; next = next->ai_next) {
    const int error = tryListen(*next);
    const bool lacksFamily = address.empty() && error != EADDRINUSE && error != EACCES;
    if (!error || lacksFamily) continue;
    auto failure = Fail("listen {}:{}: {}", address, port, std::strerror(error));
    if (error == EADDRINUSE) failure.value().Kinds = {&PortBusy};
    return failure;
  }
  return {};
}

Result<ReservedPort> ReservedPort::Take() {
  std::vector<ReservedPort> unfit;  // held, so that the system offers another one each time
  while (true) {
    ReservedPort port;
    port.tcp_ = TRY(bindShared(SOCK_STREAM, port.number_));
    if (Result<Descriptor> udp = bindShared(SOCK_DGRAM, port.number_)) {
      port.udp_ = *std::move(udp);
      return port;
    }
    unfit.push_back(std::move(port));
  }
}

}  // namespace net
