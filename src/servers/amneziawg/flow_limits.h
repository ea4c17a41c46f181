// Bounds the flows of a server, for each client and for all together. When a new one is one too many, the one
// that has been idle longest makes room.
//
//   FlowLimits limits(FlowLimits::ForDatagrams);
//   place_ = limits.Enter(&client, [this] { close(); });
//   ...
//   place_->Touch();  // the flow carries something
//
// It belongs to one thread.
#pragma once

#include <functional>
#include <list>
#include <memory>
#include <unordered_map>

namespace servers::amneziawg {

class FlowLimits {
 public:
  struct Most {
    std::size_t OfClient;
    std::size_t OfAll;
  };
  static constexpr Most ForDatagrams{1024, 10'000};

  explicit FlowLimits(const Most& most) : most_(most) {}
  FlowLimits(const FlowLimits&) = delete;

  class Place;

  // Calls `leave` when the flow has to make room: it must destroy the place. `client` is any address that
  // stands for the client.
  std::unique_ptr<Place> Enter(const void* client, std::function<void()> leave);

 private:
  using Order = std::list<Place*>;  // the longest idle first

  const Most most_;
  Order all_;
  std::unordered_map<const void*, Order> ofClients_;
};

class FlowLimits::Place {
 public:
  Place(FlowLimits& limits, const void* client, std::function<void()> leave);
  Place(const Place&) = delete;
  ~Place();

  void Touch();

 private:
  friend class FlowLimits;

  FlowLimits& limits_;
  const void* const client_;
  const std::function<void()> leave_;
  Order& ofClient_;
  const Order::iterator inAll_;
  const Order::iterator inClient_;
};

}  // namespace servers::amneziawg
