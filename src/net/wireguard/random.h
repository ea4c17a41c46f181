// The engine's source of random values: the system's cryptographic one, read in blocks so that a packet costs
// no system call. Not thread-safe.
//
// Every call names what the value is for, so that a test can derive from Random and dictate some of them.
#pragma once

#include "net/wireguard/bytes.h"

namespace net::wireguard {

// A range of numbers, which includes both ends.
struct Range {
  std::uint32_t Low = 0;
  std::uint32_t High = 0;

  bool Contains(std::uint32_t number) const { return Low <= number && number <= High; }
  bool operator==(const Range&) const = default;
};

enum class Use { Secret, Nonce, Index, Type, Prefix, Trailer, Padding, Decoy, Timer };

class Random {
 public:
  Random() = default;
  Random(const Random&) = delete;
  virtual ~Random() = default;

  // Bytes for Use::Secret come straight from the system and leave no copy here.
  virtual void Fill(Use use, Buffer bytes);

  virtual std::uint32_t Pick(Use use, Range range);

 private:
  std::array<std::uint8_t, 4096> block_;
  Bytes unused_;  // the end of block_
};

}  // namespace net::wireguard
