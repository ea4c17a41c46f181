#include "subscription/serving/fetch_log.h"

#include "base/logging/logger.h"
#include "base/threads/errand.h"
#include "store/traffic/rows.h"

namespace subscription {

void FetchLog::RecordSubscriptionFetch(const std::string& subId) {
  const LockGuard lock(mutex_);
  if (!Errand::IsVoid()) fetched_[subId] = clock_();
}

void FetchLog::Forget() {
  const LockGuard lock(mutex_);
  fetched_.clear();
}

void FetchLog::Store() {
  std::unordered_map<std::string, UnixMs> fetched;
  {
    const LockGuard lock(mutex_);
    fetched.swap(fetched_);
  }
  if (fetched.empty()) return;
  const auto stored = writer_.Run([&](store::Write& write) {
    write.MustLast = false;
    return store::SetLastSubFetches(write, fetched);
  });
  logger::WarnIfFailed(stored, "Failed to record subscription fetch");
}

}  // namespace subscription
