/*
 * Counts the strangers of each network and lists them by arrival, so that the oldest is at the
 * front. Add checks no limit itself: call MakeRoom before it, and Remove once for each Add.
 */
#include "net/quic/strangers.h"

#include "base/maps.h"

namespace net::quic {

bool Strangers::Crowded(const Ip& address) const {
  // With the default limits, this begins at 128 strangers in all or 16 from one network.
  return entries_.size() >= limits_.Total / 2 || neighbours(address) >= limits_.PerNetwork / 2;
}

bool Strangers::MakeRoom(const Ip& address, Moment now) {
  if (neighbours(address) >= limits_.PerNetwork) return false;
  if (entries_.size() < limits_.Total) return true;
  if (entries_.empty() || now - entries_.front().Since < limits_.Grace) return false;
  // Moved out first, because the call removes the entry and would otherwise destroy the function
  // while it runs.
  const auto evict = std::move(entries_.front().Evict);
  evict();
  return true;
}

Strangers::Place Strangers::Add(const Ip& address, Moment now, std::function<void()> evict) {
  ++perNetwork_[address.Network()];
  return entries_.insert(entries_.end(), {address.Network(), now, std::move(evict)});
}

void Strangers::Remove(Place place) {
  if (--perNetwork_[place->Network] == 0) perNetwork_.erase(place->Network);
  entries_.erase(place);
}

std::size_t Strangers::neighbours(const Ip& address) const {
  return ValueIn(perNetwork_, address.Network()).value_or(0);
}

}  // namespace net::quic
