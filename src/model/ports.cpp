#include "model/ports.h"

#include <arpa/inet.h>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/protocols.h"
#include "model/stream/rules.h"

namespace {

enum Families : unsigned { IPv4 = 1, IPv6 = 2 };

unsigned masqueTransports(const json::value& stream) {
  const std::vector<std::string> alpn = TextsOf(At(At(stream, "tlsSettings"), "alpn"));
  if (!std::ranges::count(alpn, "h2")) return Udp;
  return std::ranges::count(alpn, "h3") ? Tcp | Udp : Tcp;
}

unsigned listedTransports(std::string_view list) {
  unsigned transports = 0;
  for (const std::string& item : Split(list, ',')) {
    if (Trim(item) == "tcp") transports |= Tcp;
    if (Trim(item) == "udp") transports |= Udp;
  }
  return transports ? transports : Tcp;
}

// Returns 0 if the listen address is not an IP address.
unsigned familiesOf(const Bind& bind) {
  if (IsAnyListen(bind.Listen)) return bind.V6Only ? IPv6 : IPv4 | IPv6;
  in6_addr address{};
  if (inet_pton(AF_INET, bind.Listen.c_str(), &address) == 1) return IPv4;
  if (inet_pton(AF_INET6, bind.Listen.c_str(), &address) != 1) return 0;
  return IN6_IS_ADDR_V4MAPPED(&address) ? IPv4 : IPv6;
}

}  // namespace

unsigned InboundTransports(std::string_view protocol, const json::value& stream,
                           const json::value& settings) {
  const unsigned possible = ProtocolOf(protocol).ListensOn;
  if (possible == Tcp || possible == Udp) return possible;
  if (protocol == "masque") return masqueTransports(stream);

  const unsigned transports = StreamUsesUdp(stream) ? Udp : Tcp;
  if (!possible) return transports;
  if (protocol == "mixed") return At(settings, "udp") == true ? transports | Udp : transports;
  std::string_view list = FindText(settings, "network");
  if (protocol == "tunnel" && list.empty()) list = FindText(settings, "allowedNetwork");
  return list.empty() ? transports : listedTransports(list);
}

std::string TransportTagSuffix(unsigned transports) {
  constexpr const char* names[] = {"any", "tcp", "udp", "tcpudp"};
  return transports < std::size(names) ? names[transports] : "any";
}

bool StreamV6Only(const json::value& stream) { return At(At(stream, "sockopt"), "v6only") == true; }

bool IsAnyListen(std::string_view listen) {
  return listen.empty() || listen == "0.0.0.0" || listen == "::" || listen == "::0";
}

bool ListenOverlaps(const Bind& a, const Bind& b) {
  if (a.Listen == b.Listen) return true;
  const bool anyA = IsAnyListen(a.Listen);
  const bool anyB = IsAnyListen(b.Listen);
  const unsigned familiesA = familiesOf(a);
  const unsigned familiesB = familiesOf(b);
  if (!familiesA || !familiesB) return anyA || anyB;
  return (anyA || anyB) && (familiesA & familiesB);
}
