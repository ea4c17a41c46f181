#include "servers/amneziawg/flow_limits.h"

namespace servers::amneziawg {

std::unique_ptr<FlowLimits::Place> FlowLimits::Enter(const void* client, std::function<void()> leave) {
  const auto makeRoom = [](const Order& order) {
    const auto oldest = order.front()->leave_;  // it destroys the place
    oldest();
  };
  const auto own = ofClients_.find(client);
  if (own != ofClients_.end() && own->second.size() >= most_.OfClient) makeRoom(own->second);
  if (all_.size() >= most_.OfAll) makeRoom(all_);
  return std::make_unique<Place>(*this, client, std::move(leave));
}

FlowLimits::Place::Place(FlowLimits& limits, const void* client, std::function<void()> leave)
    : limits_(limits),
      client_(client),
      leave_(std::move(leave)),
      ofClient_(limits.ofClients_[client]),
      inAll_(limits.all_.insert(limits.all_.end(), this)),
      inClient_(ofClient_.insert(ofClient_.end(), this)) {}

FlowLimits::Place::~Place() {
  limits_.all_.erase(inAll_);
  ofClient_.erase(inClient_);
  if (ofClient_.empty()) limits_.ofClients_.erase(client_);
}

void FlowLimits::Place::Touch() {
  limits_.all_.splice(limits_.all_.end(), limits_.all_, inAll_);
  ofClient_.splice(ofClient_.end(), ofClient_, inClient_);
}

}  // namespace servers::amneziawg
