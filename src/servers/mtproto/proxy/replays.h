// Remembers the hellos that clients have used, as a censor who has recorded one may try it again.
#pragma once

#include <array>
#include <cstring>
#include <string_view>
#include <unordered_set>

#include "base/time.h"

namespace servers::mtproto {

class Replays {
 public:
  // Returns false if this mark of 16 bytes was used before: within the last two days, if there
  // weren't too many since.
  bool Use(std::string_view mark, UnixMs now) {
    Mark bytes;
    std::memcpy(bytes.data(), mark.data(), bytes.size());
    if (earlier_.contains(bytes) || !latest_.insert(bytes).second) return false;
    if (latest_.size() < mostMarks && now < since_ + twoDays) return true;
    earlier_ = std::exchange(latest_, {});
    since_ = now;
    return true;
  }

 private:
  using Mark = std::array<char, 16>;
  struct Hash {  // the marks are digests, which nobody can choose
    std::size_t operator()(const Mark& mark) const {
      std::size_t hash;
      std::memcpy(&hash, mark.data(), sizeof hash);
      return hash;
    }
  };
  using Marks = std::unordered_set<Mark, Hash>;

  static constexpr std::size_t mostMarks = 300'000;  // some 15 MB
  static constexpr UnixMs twoDays = 48 * 3600 * 1000;

  Marks latest_;
  Marks earlier_;
  UnixMs since_ = 0;
};

}  // namespace servers::mtproto
