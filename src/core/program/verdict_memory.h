// Remembers what the core has said about documents, until its executable or the geodata files change.
// Thread-safe.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>

#include "base/maps.h"
#include "base/mutex.h"
#include "base/result.h"

namespace core {

class VerdictMemory {
 public:
  // `core` is the CoreStamp for which the verdict must hold, and `key` a digest of the document.
  std::optional<Result<void>> Recall(const std::string& core, const std::string& key) {
    const LockGuard lock(mutex_);
    return core == core_ ? ValueIn(verdicts_, key) : std::nullopt;
  }

  void Remember(const std::string& core, const std::string& key, const Result<void>& verdict) {
    const LockGuard lock(mutex_);
    if (core != core_ || verdicts_.size() >= mostVerdicts) verdicts_.clear();
    core_ = core;
    verdicts_.insert_or_assign(key, verdict);
  }

 private:
  static constexpr std::size_t mostVerdicts = 100'000;

  Mutex mutex_;
  std::string core_ GUARDED_BY(mutex_);  // for which verdicts_ are valid
  std::unordered_map<std::string, Result<void>> verdicts_ GUARDED_BY(mutex_);
};

}  // namespace core
