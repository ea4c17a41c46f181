// Keeps strings for a while under a short key, for channels that have room only for the key. Thread-safe.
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

  // Stores the text and returns its key of 32 characters.
  std::string SaveHash(const std::string& text);

  // Also finds an expired text, until RemoveExpiredHashes removes it.
  std::optional<std::string> GetValue(const std::string& key) const;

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
