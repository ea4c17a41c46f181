#include "net/quic/replay_memory.h"

#include "net/io/keyed_hash.h"

namespace net::quic {

bool ReplayMemory::Admit(std::string_view key, std::time_t expiry, std::time_t now) {
  for (; !entries_.empty() && entries_.front().Expiry < now; entries_.pop_front())
    hashes_.erase(entries_.front().Hash);

  // A hash is enough: a collision only refuses early data.
  const std::size_t hash = KeyedHash()(key);
  if (entries_.size() >= capacity_ || !hashes_.insert(hash).second) return false;
  entries_.push_back({hash, expiry});
  return true;
}

}  // namespace net::quic
