/*
 * Detects load with one token bucket, and under load admits messages through two others.
 */
#include "net/io/handshake_limiter.h"

namespace net {

bool HandshakeLimiter::CountAndCheckLoad(Moment now) {
  if (!calm_.Take(rates_.Calm, now)) loadEnds_ = now + std::chrono::seconds(1);
  return now < loadEnds_;
}

bool HandshakeLimiter::Admit(const Ip& address, Moment now) {
  TokenBucket& source = sources_[std::hash<Ip>()(address.Network()) % sources_.size()];
  // The source is asked first, so what its bucket refuses takes nothing from the total.
  return source.Take(rates_.Source, now) && total_.Take(rates_.Total, now);
}

}  // namespace net
