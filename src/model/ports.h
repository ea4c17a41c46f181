// Which sockets an inbound takes, and whether two of them collide.
#pragma once

#include <cstdint>

#include "base/json.h"

// A set of transports.
enum Transports : unsigned { Tcp = 1, Udp = 2 };

unsigned InboundTransports(std::string_view protocol, const json::value& stream, const json::value& settings);
std::string TransportTagSuffix(unsigned transports);  // "tcp", "udp", "tcpudp", "any"

struct Bind {
  std::string Listen;
  bool V6Only = false;  // counts only for "::" and the like
};
bool StreamV6Only(const json::value& stream);
bool IsAnyListen(std::string_view listen);
bool ListenOverlaps(const Bind& a, const Bind& b);

// The loopback port on which the core takes over the connections of a TUIC or AmneziaWG inbound. Ids that lie
// 1000 and 435 apart share one.
std::int64_t TuicRelayPort(std::int64_t inboundId);
std::int64_t AmneziaWGRelayPort(std::int64_t inboundId);
std::int64_t RelayPort(std::string_view protocol, std::int64_t inboundId);  // 0 for other protocols
