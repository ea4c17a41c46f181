// Bounds the connections of a server whose peers have not logged in.
#pragma once

#include <list>
#include <unordered_map>

#include "net/io/handshake_limiter.h"

namespace net::quic {

// A connection is a stranger from its first packet until Connection::Trust, or until shortly after its end.
// It can take about 2 MB at worst.
//
// Once half of a limit is reached, newcomers must first prove their address (Retry), so forged packets can't
// use up the other half. At a limit their packets are dropped, and they get in when they repeat them later.
struct StrangerLimits {
  std::size_t Total = 256;
  std::size_t PerNetwork = 32;  // from one IPv4 address or one IPv6 /64

  // When the total is reached, the oldest stranger is closed to make room, provided that it is this old.
  std::chrono::milliseconds Grace = std::chrono::seconds(2);

  // Of packets that would begin a connection. Total and PerNetwork don't bound that work, since a connection
  // that fails at once frees its place at once.
  HandshakeRates Handshakes = {.Calm = {100, 100}, .Source = {10, 10}, .Total = {500, 100}};
};

class Strangers {
 public:
  struct Entry {
    Ip Network;
    Moment Since;
    std::function<void()> Evict;  // must remove the entry
  };
  using Place = std::list<Entry>::iterator;

  explicit Strangers(const StrangerLimits& limits) : limits_(limits) {}

  // Whether a newcomer from this address must prove it.
  bool Crowded(const Ip& address) const;

  // Whether a newcomer from this address may be added. It may evict a stranger for that.
  bool MakeRoom(const Ip& address, Moment now);

  Place Add(const Ip& address, Moment now, std::function<void()> evict);
  void Remove(Place place);

 private:
  std::size_t neighbours(const Ip& address) const;

  const StrangerLimits limits_;
  std::list<Entry> entries_;  // the oldest first
  std::unordered_map<Ip, std::size_t> perNetwork_;
};

}  // namespace net::quic
