// The cache of inbounds as subscriptions see them. An inbound's settings hold all its clients and may be tens
// of megabytes, so they are read once and not for each request. Thread-safe.
#pragma once

#include <condition_variable>

#include "base/mutex.h"
#include "db/handle.h"
#include "subscription/collect/inbound_view.h"

namespace subscription {

class InboundViews {
 public:
  InboundViews(db::Handle& database, Clock clock) : database_(database), clock_(std::move(clock)) {}

  // The result reflects every change that was reported before the call. Others, such as those of another
  // process, show after a minute. An inbound is loaded by one caller at a time. Fails with
  // db::NotFound if there is no such inbound.
  Result<std::shared_ptr<const InboundView>> Get(std::int64_t id);

  // Reports a committed change of any inbound, host or fallback. Never waits for a load.
  void PurgeAll();

  // Reports a committed change of nothing but this inbound's clients. Never waits for a load.
  void PurgeClientsOf(std::int64_t id);

 private:
  struct Slot {
    std::shared_ptr<const InboundView> View;
    UnixMs LoadedAt = 0;
    std::uint64_t ViewGeneration = 0;  // Generation when the load of View began
    std::uint64_t Generation = 0;  // counts the purges
    bool IsLoading = false;
  };

  db::Handle& database_;
  const Clock clock_;

  Mutex mutex_;
  std::condition_variable loaded_;
  std::unordered_map<std::int64_t, Slot> slots_ GUARDED_BY(mutex_);  // only grows, so references stay valid
};

}  // namespace subscription
