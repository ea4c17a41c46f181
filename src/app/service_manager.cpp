/*
 * Sends "READY=1" as one datagram to the Unix socket that NOTIFY_SOCKET names.
 */
#include "app/service_manager.h"

#include <cstddef>

#include <sys/socket.h>
#include <sys/un.h>

#include "base/files/descriptor.h"

namespace app {

void TellServiceManager(const Environment& environment) {
  constexpr std::string_view message = "READY=1";
  const std::string name = environment.Get("NOTIFY_SOCKET");
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  // A name must leave at least one byte of sun_path free, so that a path still ends in a zero.
  if (name.empty() || name.size() >= sizeof address.sun_path) return;
  name.copy(address.sun_path, name.size());
  if (name.starts_with('@')) address.sun_path[0] = '\0';  // in the abstract namespace
  const Descriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  // Counts the name's own bytes alone, since in the abstract namespace trailing zeros would belong
  // to the name.
  const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size());
  ::sendto(socket.Get(), message.data(), message.size(), 0, reinterpret_cast<const sockaddr*>(&address),
           length);
}

}  // namespace app
