/*
 * Keeps long button data in a map under its MD5 hash, so that a button can carry the short key.
 */
#include "notify/telegram/chat/long_data.h"

#include "base/encoding/hash.h"

namespace notify::telegram {

std::string LongData::Keep(const std::string& data) {
  std::string key = Md5Hex(data);
  const std::lock_guard lock(mutex_);
  // Keeping equal data again renews its time, so it lives on from the latest use.
  kept_.insert_or_assign(key, Kept{data, clock_()});
  return key;
}

std::optional<std::string> LongData::Find(const std::string& key) const {
  const std::lock_guard lock(mutex_);
  const auto found = kept_.find(key);
  if (found == kept_.end()) return {};
  return found->second.Data;
}

void LongData::DropOld() {
  const std::lock_guard lock(mutex_);
  const UnixMs now = clock_();
  // Data exactly as old as its life still stays.
  std::erase_if(kept_, [&](const auto& entry) { return now - entry.second.Since > life_; });
}

}  // namespace notify::telegram
