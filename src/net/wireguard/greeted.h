// Peers that an earlier engine had sessions with, by the address where they were. Whoever sends a message of
// an unknown session from such an address is one of them, and may have another port by now.
#pragma once

#include <deque>
#include <optional>
#include <unordered_map>

#include "net/io/endpoint.h"
#include "net/io/loop.h"
#include "net/wireguard/crypto.h"

namespace net::wireguard {

class Greeted {
 public:
  void Add(const Key& peer, const Endpoint& endpoint, Moment now) {
    byAddress_[endpoint.Ip].Peers.push_back({peer, endpoint.Port});
    until_ = now + longestSession;
  }

  // Returns a peer that may have moved to this endpoint, another one each time. `isAway` tells whether a peer
  // has no session yet. Returns nullopt if there is none, if somebody was at this port before, or if the last
  // question about the address was just now.
  template <class IsAway>
  std::optional<Key> WhoMovedTo(const Endpoint& endpoint, Moment now, const IsAway& isAway) {
    if (now > until_) byAddress_.clear();
    const auto known = byAddress_.find(endpoint.Ip);
    if (known == byAddress_.end() || now < known->second.NextAt) return std::nullopt;
    known->second.NextAt = now + std::chrono::milliseconds(50);

    std::deque<One>& peers = known->second.Peers;
    for (One& one : peers)
      if (one.Port == endpoint.Port) {
        one.HasMoved = false;
        return std::nullopt;
      }
    for (std::size_t i = 0; i < peers.size(); ++i) {
      const One next = peers.front();
      peers.pop_front();
      peers.push_back(next);
      if (next.HasMoved && isAway(next.Peer)) return next.Peer;
    }
    return std::nullopt;
  }

 private:
  struct One {
    Key Peer;
    std::uint16_t Port;
    bool HasMoved = true;  // until it is heard at its former port
  };
  struct Address {
    std::deque<One> Peers;
    Moment NextAt;
  };

  static constexpr std::chrono::minutes longestSession{3};

  std::unordered_map<Ip, Address> byAddress_;
  Moment until_;
};

}  // namespace net::wireguard
