#include "core/connections/peer.h"

#include <netinet/in.h>

#include "net/address_guard.h"

namespace core {

std::string ReadAddress(std::string_view text) {
  if (text.starts_with('[') && text.ends_with(']')) text = text.substr(1, text.size() - 2);
  auto address = net::Address::Parse(text.substr(0, text.find('%')));
  return address ? std::move(address->Bytes) : "";
}

Peer PeerAt(const sockaddr_storage& address) {
  if (address.ss_family == AF_INET) {
    const auto& v4 = reinterpret_cast<const sockaddr_in&>(address);
    return {{reinterpret_cast<const char*>(&v4.sin_addr), 4}, ntohs(v4.sin_port)};
  }
  if (address.ss_family != AF_INET6) return {};
  const auto& v6 = reinterpret_cast<const sockaddr_in6&>(address);
  const char* bytes = reinterpret_cast<const char*>(&v6.sin6_addr);
  const std::size_t skipped = IN6_IS_ADDR_V4MAPPED(&v6.sin6_addr) ? 12 : 0;
  return {{bytes + skipped, 16 - skipped}, ntohs(v6.sin6_port)};
}

}  // namespace core
