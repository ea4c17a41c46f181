// What the core has counted and nobody has been charged for yet. Each byte is charged once, whatever fails in
// between: an answer to COMMIT may be lost, and the panel may end while its database is away. What is on disk
// then, the next panel finds.
//
//   writer.Run([&](store::Write& write) { return uncharged.ChargeAll(write, add); });
//
// Thread-safe.
#pragma once

#include "base/threads/ranked_mutex.h"
#include "changes/traffic/traffic_journal.h"
#include "core/readings/traffic.h"
#include "store/writer.h"

namespace changes {

class UnchargedTraffic {
 public:
  // `counters` must outlive it.
  UnchargedTraffic(core::TrafficCounters& counters, const Environment& environment);

  // Whether everything is charged, as far as is known.
  bool IsEmpty() const;

  // Charges everything as part of the write, with `add`. Make it the last step of the write.
  using Add = std::function<Result<void>(const core::CoreTraffic& traffic)>;
  Result<void> ChargeAll(store::Write& write, const Add& add);

  // Stores everything on disk, where the next panel finds it unless ChargeAll succeeds before.
  Result<void> Keep();

  // Drops everything, and what the core counts until it is restarted: the clients' rows have been replaced.
  void Forget();

 private:
  struct Batch {
    std::string ID;
    core::CoreTraffic Traffic;
  };

  void readJournal() REQUIRES(mutex_);
  void settle(store::Write& write, std::size_t forgotten);
  void removeFiles(const std::vector<std::string>& ids);

  core::TrafficCounters& counters_;
  const TrafficJournal journal_;

  mutable RankedMutex<LockRank::UnchargedTraffic> mutex_;
  std::vector<Batch> sent_ GUARDED_BY(mutex_);  // never changed, as the database may have them
  std::string nextID_ GUARDED_BY(mutex_);  // of the batch that the counters are still filling
  std::vector<std::string> charged_ GUARDED_BY(mutex_);  // batches whose receipts can go
  bool hasReadJournal_ GUARDED_BY(mutex_) = false;
  bool hasFiles_ GUARDED_BY(mutex_) = false;
};

}  // namespace changes
