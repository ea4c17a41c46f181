#include "net/wireguard/handshake_limiter.h"

namespace net::wireguard {
namespace {

using namespace std::chrono_literals;

bool takeToken(Moment& fullAt, Rate rate, Moment now) {
  const Duration cost = Duration(1s) / rate.PerSecond;
  const Moment later = std::max(fullAt, now) + cost;
  if (later > now + rate.Burst * cost) return false;
  fullAt = later;
  return true;
}

}  // namespace

HandshakeLimiter::HandshakeLimiter(Random& random) {
  sources_.fill(longAgo);
  random.Fill(Use::Nonce, BytesOf(multiplier_));
  multiplier_ |= 1;
}

bool HandshakeLimiter::CountAndCheckLoad(Moment now) {
  if (!takeToken(calm_, calmRate, now)) loadEnds_ = now + 1s;
  return now < loadEnds_;
}

bool HandshakeLimiter::Admit(const Ip& address, Moment now) {
  const std::uint64_t source =
      address.IsV4() ? Little32::Read(&address.Bytes[12]) : Little64::Read(&address.Bytes[0]);
  Bucket& bucket = sources_[source * multiplier_ >> (64 - sourceBits)];
  return takeToken(bucket, sourceRate, now) && takeToken(total_, totalRate, now);
}

}  // namespace net::wireguard
