// Remembers which counters of a session were received (RFC 6479), so that each is accepted once.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace net::wireguard {

class ReplayWindow {
 public:
  // How far a counter may lie behind the highest one.
  static constexpr std::uint64_t reach = 8128;

  // Returns false for a counter that was accepted before or is out of reach. Call it only for authenticated
  // messages, since it moves the window.
  bool Accept(std::uint64_t counter) {
    if (counter > highest_) advanceTo(counter);
    if (highest_ - counter > reach) return false;
    std::uint64_t& word = seen_[counter / 64 % words];
    const std::uint64_t bit = std::uint64_t{1} << counter % 64;
    if (word & bit) return false;
    word |= bit;
    return true;
  }

 private:
  static constexpr std::uint64_t words = reach / 64 + 1;

  void advanceTo(std::uint64_t counter) {
    const std::uint64_t entered = std::min(counter / 64 - highest_ / 64, words);
    for (std::uint64_t i = 1; i <= entered; ++i) seen_[(highest_ / 64 + i) % words] = 0;
    highest_ = counter;
  }

  std::uint64_t highest_ = 0;
  std::array<std::uint64_t, words> seen_ = {};  // a ring of bits
};

}  // namespace net::wireguard
