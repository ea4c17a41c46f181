#include "base/hash_storage.h"

#include "base/hash.h"

std::string HashStorage::SaveHash(const std::string& text) {
  std::string key = Md5Hex(text);
  const std::lock_guard lock(mutex_);
  entries_.insert_or_assign(key, Entry{text, clock_()});
  return key;
}

std::optional<std::string> HashStorage::GetValue(const std::string& key) const {
  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(key);
  if (found == entries_.end()) return {};
  return found->second.value;
}

void HashStorage::RemoveExpiredHashes() {
  const std::lock_guard lock(mutex_);
  const UnixMs now = clock_();
  std::erase_if(entries_, [&](const auto& entry) { return now - entry.second.timestamp > expiration_; });
}
