#include "net/wireguard/random.h"

#include "base/random.h"

namespace net::wireguard {

void Random::Fill(Use use, Buffer bytes) {
  if (use == Use::Secret || bytes.size() > block_.size()) return FillWithRandom(bytes);
  if (unused_.size() < bytes.size()) {
    FillWithRandom(block_);
    unused_ = block_;
  }
  Copy(unused_.first(bytes.size()), bytes);
  unused_ = unused_.subspan(bytes.size());
}

std::uint32_t Random::Pick(Use use, Range range) {
  if (range.Low == range.High) return range.Low;
  // With 64 bits for at most 2^32 choices, the remainder favours none of them noticeably.
  std::array<std::uint8_t, 8> bytes;
  Fill(use, bytes);
  const std::uint64_t choices = std::uint64_t{range.High} - range.Low + 1;
  return range.Low + static_cast<std::uint32_t>(Little64::Read(bytes.data()) % choices);
}

}  // namespace net::wireguard
