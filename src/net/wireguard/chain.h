// A chain packet of AmneziaWG: a datagram that is sent before each initiation and imitates another protocol.
// Its text is a row of tags, such as "<b 0xc700><r 8><t>":
//
//   <b HEX>  these bytes            <rc N>  N random letters    <t>        Unix seconds, 4 bytes, big-endian
//   <r N>    N random bytes         <rd N>  N random digits     <d>, <ds>  nothing
//   <dz N>   N zero bytes
//
// Text outside the tags and words after a tag's argument are ignored.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/time/time.h"
#include "net/wireguard/random.h"

namespace net::wireguard {

inline constexpr std::uint32_t mostJunkPackets = 128;

// The most bytes of a chain packet or a junk packet.
inline constexpr std::size_t largestDecoy = 4096;

class Chain {
 public:
  // A text without any tag gives nullopt. Fails for an unknown tag, an unusable argument, and a packet above
  // largestDecoy.
  static Result<std::optional<Chain>> Parse(std::string_view text);

  const std::string& Text() const { return text_; }

  // Writes a fresh packet to the start of `buffer`, which must hold largestDecoy bytes, and returns it. It
  // may be empty.
  Bytes Render(Buffer buffer, Random& random, UnixMs now) const;

 private:
  enum class Filling { Random, Letters, Digits, Time };

  // A part of the packet that changes each time.
  struct Gap {
    Filling With;
    std::size_t Start;
    std::size_t Size;
  };

  Result<void> addTag(std::string_view tag);
  void addGap(Filling filling, std::size_t size);

  std::string text_;
  std::string bytes_;  // the packet, with zeros in the gaps
  std::vector<Gap> gaps_;
};

}  // namespace net::wireguard
