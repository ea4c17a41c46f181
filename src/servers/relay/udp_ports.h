// The UDP ports that the core has given to associations. Its sockets share ports, so it may give the same to
// several, and then only one of them is heard. Thread-safe.
#pragma once

#include <memory>
#include <unordered_set>

#include "base/threads/guarded.h"

namespace servers {

class UdpPorts {
 public:
  // Destroy it when the association is over. It must not outlive the ports.
  class Place {
   public:
    Place(UdpPorts& all, std::uint16_t port) : all_(all), port_(port) {}
    Place(const Place&) = delete;
    ~Place() {
      const auto taken = all_.taken_.Lock();
      taken->erase(port_);
    }

   private:
    UdpPorts& all_;
    const std::uint16_t port_;
  };

  // Returns null if another association has the port.
  std::unique_ptr<Place> Take(std::uint16_t port) {
    const auto taken = taken_.Lock();
    return taken->insert(port).second ? std::make_unique<Place>(*this, port) : nullptr;
  }

 private:
  Guarded<std::unordered_set<std::uint16_t>> taken_;
};

}  // namespace servers
