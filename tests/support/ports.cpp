#include "support/ports.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include "base/files/descriptor.h"
#include "base/random.h"

namespace test {

// The port is below those that the system gives to whoever connects or asks for any, so no other program gets
// it by chance, be it for streams or datagrams.
std::int64_t FreePort() {
  constexpr std::int64_t first = 23'000, count = 9'000;
  for (;;) {
    const std::int64_t port = first + RandomBelow(count);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::bind(socket.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) continue;
    // The socket stays bound, so that no other test gets the port. Servers can still listen there, because
    // they and this socket, which never listens, now allow address reuse.
    const int on = 1;
    for (const int option : {SO_REUSEADDR, SO_REUSEPORT})
      ::setsockopt(socket.Get(), SOL_SOCKET, option, &on, sizeof on);
    (void)socket.Release();
    return port;
  }
}

}  // namespace test
