#include "subscription/serving/fetch_log.h"

#include "base/logging/logger.h"
#include "store/traffic/rows.h"

namespace subscription {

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
