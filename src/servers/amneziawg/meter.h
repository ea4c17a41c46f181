// What each client of one inbound has moved since the last collection. It belongs to the thread of the
// server's loop.
#pragma once

#include "servers/amneziawg/clients.h"
#include "servers/traffic.h"

namespace servers::amneziawg {

class Meter {
 public:
  void Count(const std::shared_ptr<Client>& client, std::int64_t MovedBytes::*direction, std::size_t bytes) {
    moved_[client].*direction += static_cast<std::int64_t>(bytes);
  }

  // Returns what was counted, without the inbound's name, and begins anew.
  std::vector<ClientTrafficDelta> Collect();

 private:
  std::unordered_map<std::shared_ptr<Client>, MovedBytes> moved_;
};

}  // namespace servers::amneziawg
