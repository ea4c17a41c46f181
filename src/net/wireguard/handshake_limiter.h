// Bounds the time that an engine spends on the handshakes of others, at up to 0.3 ms each. Its memory is
// fixed, however many sources there are.
#pragma once

#include "net/io/endpoint.h"
#include "net/wireguard/random.h"
#include "net/wireguard/timers.h"

namespace net::wireguard {

// The size of a token bucket and how fast it fills.
struct Rate {
  int PerSecond = 0;
  int Burst = 0;
};

// Above it the engine is under load. The most peers that an engine can have need 550 a second to rekey.
inline constexpr Rate calmRate = {.PerSecond = 1000, .Burst = 250};

// What one source may send under load.
inline constexpr Rate sourceRate = {.PerSecond = 20, .Burst = 5};

// What all sources together may send under load.
inline constexpr Rate totalRate = {.PerSecond = 2000, .Burst = 250};

class HandshakeLimiter {
 public:
  explicit HandshakeLimiter(Random& random);

  // Counts a handshake message. The load lasts until calmRate has been kept for a second.
  bool CountAndCheckLoad(Moment now);

  // Whether a message from this address may be processed under load. An IPv6 network of 64 bits
  // counts as one source.
  bool Admit(const Ip& address, Moment now);

 private:
  static constexpr int sourceBits = 12;

  using Bucket = Moment;  // when it is full again

  Bucket calm_ = longAgo;
  Bucket total_ = longAgo;
  std::array<Bucket, 1 << sourceBits> sources_;  // sources with the same hash share a bucket
  std::uint64_t multiplier_ = 0;  // of that hash; random, so that nobody can aim at another's bucket
  Moment loadEnds_ = longAgo;
};

}  // namespace net::wireguard
