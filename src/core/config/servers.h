// The servers to which an outbound connects.
#pragma once

#include "base/json/json.h"

namespace core {

// Where somebody connects to.
struct Destination {
  std::string Host;  // without brackets
  std::int64_t Port = 0;

  // Returns "host:port".
  std::string Text() const;
  bool operator==(const Destination&) const = default;
};

// Understands all forms in which the core's protocols name their servers. Returns none for an outbound that
// has no server, such as "freedom".
std::vector<Destination> ServersOf(const json::value& outbound);

}  // namespace core
