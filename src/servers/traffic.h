// What the clients of the panel's own servers have transferred and nobody has charged yet.
#pragma once

#include <map>

#include "base/json/fields.h"
#include "model/traffic/moved.h"

namespace servers {

// A client's traffic since the last collection.
struct ClientTrafficDelta {
  std::int64_t TrafficID = 0;  // of its traffic row; 0 if unknown
  std::string Email;  // "" if the traffic counts for the inbound alone
  std::string UUID;  // of a TUIC client, in lower case, with hyphens
  std::int64_t InboundID = 0;  // 0 if only the tag is known
  std::string InboundTag;  // if the traffic also counts for the inbound; "" if the core counts that
  std::int64_t Up = 0;  // bytes
  std::int64_t Down = 0;

  static std::span<const Field> Fields();
};

// Adds up the traffic of each client, so it doesn't grow while the database can't be written.
class UncollectedTraffic {
 public:
  void Add(const std::vector<ClientTrafficDelta>& deltas);
  std::vector<ClientTrafficDelta> Take();

 private:
  std::map<std::string, ClientTrafficDelta> clients_;
};

}  // namespace servers
