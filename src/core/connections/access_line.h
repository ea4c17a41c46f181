// A line of the core's access log.
#pragma once

#include <optional>
#include <string_view>

#include "net/io/endpoint.h"

namespace core {

// A connection that the core has accepted from a client:
//
//   2026/01/02 15:04:05.279923 from 198.51.100.7:41900 accepted tcp:203.0.113.9:443 [in-443 >> direct] email:
//   ann
struct AccessLine {
  std::string_view Name;  // after "email:"
  std::string_view InboundTag;

  // Has port 0 if a proxy has told the address, and is empty if the client came by a Unix socket.
  net::Endpoint From;

  bool IsDatagram = false;  // the line says that the client's own packets come over UDP
};

// Returns nullopt for any other line, and for a client without a name. The result points into the line.
std::optional<AccessLine> ReadAccessLine(std::string_view line);

// Returns the tag of the inbound of any connection, also of a client without a name, or "". The result points
// into the line.
std::string_view InboundTagIn(std::string_view line);

}  // namespace core
