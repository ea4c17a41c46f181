#include "servers/amneziawg/udp_limits.h"

namespace servers::amneziawg {

std::unique_ptr<UdpLimits::Place> UdpLimits::Enter(const void* client, std::function<void()> leave) {
  const auto makeRoom = [](const Order& order) {
    const auto oldest = order.front()->leave_;  // it destroys the place
    oldest();
  };
  if (const auto own = ofClients_.find(client); own != ofClients_.end() && own->second.size() >= ForClient)
    makeRoom(own->second);
  if (all_.size() >= ForAll) makeRoom(all_);
  return std::make_unique<Place>(*this, client, std::move(leave));
}

UdpLimits::Place::Place(UdpLimits& limits, const void* client, std::function<void()> leave)
    : limits_(limits),
      client_(client),
      leave_(std::move(leave)),
      ofClient_(limits.ofClients_[client]),
      inAll_(limits.all_.insert(limits.all_.end(), this)),
      inClient_(ofClient_.insert(ofClient_.end(), this)) {}

UdpLimits::Place::~Place() {
  limits_.all_.erase(inAll_);
  ofClient_.erase(inClient_);
  if (ofClient_.empty()) limits_.ofClients_.erase(client_);
}

void UdpLimits::Place::Touch() {
  limits_.all_.splice(limits_.all_.end(), limits_.all_, inAll_);
  ofClient_.splice(ofClient_.end(), ofClient_, inClient_);
}

}  // namespace servers::amneziawg
