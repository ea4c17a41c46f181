// What the buttons of sent messages stand for when it is longer than Telegram lets a button carry.
//
//   button.Data = longData.Keep(data);           // the button carries the key
//   const auto data = longData.Find(query.Data);  // when it is pressed
//
// Thread-safe.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/time/time.h"

namespace notify::telegram {

class LongData {
 public:
  LongData(std::chrono::milliseconds life, Clock clock) : life_(life.count()), clock_(std::move(clock)) {}

  // Returns the key, of 32 characters. Equal data has the same.
  std::string Keep(const std::string& data);

  // Also finds data that is older than its life, until DropOld removes it.
  std::optional<std::string> Find(const std::string& key) const;

  void DropOld();

 private:
  struct Kept {
    std::string Data;
    UnixMs Since;
  };

  const UnixMs life_;
  const Clock clock_;
  mutable std::mutex mutex_;
  std::map<std::string, Kept> kept_;
};

}  // namespace notify::telegram
