// Which sockets an inbound binds, and whether two binds collide.
#pragma once

#include <cstdint>

#include "base/json/json.h"

// Bits of a mask of transports.
enum Transports : unsigned { Tcp = 1, Udp = 2 };

// Returns the mask of the transports on which an inbound listens.
unsigned InboundTransports(std::string_view protocol, const json::value& stream, const json::value& settings);

// Returns "tcp", "udp" or "tcpudp", and "any" for any other mask.
std::string TransportTagSuffix(unsigned transports);

struct Bind {
  std::string Listen;
  bool V6Only = false;  // matters only for a wildcard address
};

// Whether the stream settings set sockopt.v6only.
bool StreamV6Only(const json::value& stream);

// Whether the address is a wildcard: "", "0.0.0.0", "::" or "::0".
bool IsAnyListen(std::string_view listen);

// Whether the addresses would collide on the same port and transport. A wildcard covers IPv4 and IPv6 unless
// it is V6Only.
bool ListenOverlaps(const Bind& a, const Bind& b);
