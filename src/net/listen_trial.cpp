#include "net/listen_trial.h"

#include <cstring>
#include <memory>

#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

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

Result<std::int64_t> FreeLocalPort() {
  const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (socket < 0) return Fail("listen 127.0.0.1:0: {}", std::strerror(errno));
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  auto* where = reinterpret_cast<sockaddr*>(&address);
  const bool listens = ::bind(socket, where, size) == 0 && ::getsockname(socket, where, &size) == 0;
  const int error = errno;
  ::close(socket);
  if (!listens) return Fail("listen 127.0.0.1:0: {}", std::strerror(error));
  return ntohs(address.sin_port);
}

}  // namespace net
