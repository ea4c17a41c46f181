// Bounds the UDP flows of a server, for each client and for all together. When a new flow is one too many,
// the one that has been idle longest makes room.
//
//   place_ = limits.Enter(&client, [this] { close(); });
//   ...
//   place_->Touch();  // the flow carries a datagram
//
// It belongs to one thread.
#pragma once

#include <functional>
#include <list>
#include <memory>
#include <unordered_map>

namespace servers::amneziawg {

class UdpLimits {
 public:
  static constexpr std::size_t ForClient = 1024;
  static constexpr std::size_t ForAll = 10'000;

  class Place;

  // Calls `leave` when the flow has to make room: it must destroy the place. `client` is any address that
  // stands for the client.
  std::unique_ptr<Place> Enter(const void* client, std::function<void()> leave);

 private:
  using Order = std::list<Place*>;  // the longest idle first

  Order all_;
  std::unordered_map<const void*, Order> ofClients_;
};

class UdpLimits::Place {
 public:
  Place(UdpLimits& limits, const void* client, std::function<void()> leave);
  Place(const Place&) = delete;
  ~Place();

  void Touch();

 private:
  friend class UdpLimits;

  UdpLimits& limits_;
  const void* const client_;
  const std::function<void()> leave_;
  Order& ofClient_;
  const Order::iterator inAll_;
  const Order::iterator inClient_;
};

}  // namespace servers::amneziawg
