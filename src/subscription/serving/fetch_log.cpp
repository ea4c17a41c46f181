#include "subscription/serving/fetch_log.h"

#include "base/logging/logger.h"
#include "base/threads/errand.h"
#include "store/traffic/rows.h"

namespace subscription {

void FetchLog::RecordSubscriptionFetch(const std::string& subId) {
  const auto fetched = fetched_.Lock();
  if (!Errand::IsVoid()) (*fetched)[subId] = clock_();
}

void FetchLog::Store() {
  std::unordered_map<std::string, UnixMs> fetched;
  {
    const auto recorded = fetched_.Lock();
    fetched.swap(*recorded);
  }
  if (fetched.empty()) return;
  const auto stored = writer_.Run([&](store::Write& write) {
    write.MustLast = false;
    return store::SetLastSubFetches(write, fetched);
  });
  logger::WarnIfFailed(stored, "Failed to record subscription fetch");
}

}  // namespace subscription
