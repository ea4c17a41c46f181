#include "support/ports.h"

#include <mutex>
#include <set>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace test {

std::int64_t FreePort() {
  static std::mutex mutex;
  static std::set<std::int64_t> given;
  std::lock_guard lock(mutex);
  while (true) {
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    socklen_t length = sizeof(address);
    bind(socket, reinterpret_cast<sockaddr*>(&address), length);
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length);
    close(socket);
    if (given.insert(ntohs(address.sin_port)).second) return ntohs(address.sin_port);
  }
}

}  // namespace test
