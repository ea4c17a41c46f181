// Remembers the ClientHellos that came with early data, so that a copy of one is recognised. Internal to
// net/quic.
#pragma once

#include <ctime>
#include <deque>
#include <string_view>
#include <unordered_set>

namespace net::quic {

class ReplayMemory {
 public:
  explicit ReplayMemory(std::size_t capacity) : capacity_(capacity) {}

  // Remembers the key until `expiry`. Returns false if it is known, or if the memory is full: then the client
  // has to repeat its data after the handshake, which costs it a round trip.
  bool Admit(std::string_view key, std::time_t expiry, std::time_t now);

 private:
  struct Entry {
    std::size_t Hash;
    std::time_t Expiry;
  };

  const std::size_t capacity_;
  std::deque<Entry> entries_;  // the oldest first
  std::unordered_set<std::size_t> hashes_;
};

}  // namespace net::quic
