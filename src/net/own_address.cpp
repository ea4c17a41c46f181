#include "net/own_address.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include "base/descriptor.h"

namespace net {

std::string OwnAddress() {
  // Connecting a UDP socket sends nothing, but chooses the address.
  const Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_in place = {.sin_family = AF_INET, .sin_port = htons(53)};
  inet_pton(AF_INET, "198.51.100.1", &place.sin_addr);
  socklen_t size = sizeof place;
  if (connect(socket.Get(), reinterpret_cast<sockaddr*>(&place), size) != 0) return {};
  if (getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&place), &size) != 0) return {};
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &place.sin_addr, text, sizeof text);
  return text;
}

}  // namespace net
