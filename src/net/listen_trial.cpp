#include "net/listen_trial.h"

#include <cstring>
#include <memory>

#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

namespace net {
namespace {

// Answers the system's error number, 0 when it worked.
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
  const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owner(found, ::freeaddrinfo);

  for (const addrinfo* next = found; next; next = next->ai_next) {
    const int error = tryListen(*next);
    const bool lacksFamily = address.empty() && error != EADDRINUSE && error != EACCES;
    if (error && !lacksFamily) return Fail("listen {}:{}: {}", address, port, std::strerror(error));
  }
  return {};
}

}  // namespace net
