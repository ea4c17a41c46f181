// Keeps texts for a while under a short key, for callers that can only carry the key. Any thread may use it.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/time.h"

class HashStorage {
 public:
  HashStorage(std::chrono::milliseconds expiration, Clock clock)
      : expiration_(expiration.count()), clock_(std::move(clock)) {}

  std::string SaveHash(const std::string& text);  // answers the key, 32 characters
  std::optional<std::string> GetValue(const std::string& key) const;  // whatever its age
  void RemoveExpiredHashes();

 private:
  struct Entry {
    std::string value;
    UnixMs timestamp;
  };

  const UnixMs expiration_;
  const Clock clock_;
  mutable std::mutex mutex_;
  std::map<std::string, Entry> entries_;
};
