// What the core and the panel's own servers have counted, and nobody has been charged for yet. Each byte is
// charged once, whatever fails in between: an answer to COMMIT may be lost, and the panel may end while its
// database is away. What is on disk then, the next panel finds.
//
//   uncharged.Add(TrafficOf(servers.CollectClientTraffic()));
//   writer.Run([&](store::Write& write) { return uncharged.ChargeAll(write, charge); });
//
// Thread-safe.
#pragma once

#include "base/threads/ranked_mutex.h"
#include "changes/traffic/traffic_journal.h"
#include "core/readings/traffic.h"
#include "servers/traffic.h"
#include "store/writer.h"

namespace changes {

// Returns what a server of the panel's own has counted, as the core's traffic is charged.
core::CoreTraffic TrafficOf(const std::vector<servers::ClientTrafficDelta>& deltas);

class UnchargedTraffic {
 public:
  // Returns once the database is on the disk; see db::Database::Keep.
  using KeepDatabase = std::function<Result<void>()>;

  // Collects from `counters`, which must outlive it, by itself.
  UnchargedTraffic(core::TrafficCounters& counters, const Environment& environment,
                   KeepDatabase keepDatabase);

  // Adds what was counted elsewhere.
  void Add(core::CoreTraffic traffic);

  // Whether everything is charged, as far as is known.
  bool IsEmpty();

  // Charges everything as part of the write, with `charge`. Make it the last step of the write. After many
  // writes that failed, some is left to the next.
  using Charging = std::function<Result<void>(const core::CoreTraffic& traffic)>;
  Result<void> ChargeAll(store::Write& write, const Charging& charge);

  // Stores everything on disk, where the next panel finds it unless ChargeAll succeeds before.
  Result<void> Keep();

  // Drops everything, and what the core counts until it is restarted: the clients' rows have been replaced.
  void Forget();

 private:
  struct Batch {
    std::string ID;
    core::CoreTraffic Traffic;
  };

  void add(core::CoreTraffic traffic) REQUIRES(mutex_);
  void readJournal() REQUIRES(mutex_);
  void settle(store::Write& write, std::size_t forgotten);
  void removeFiles(const std::vector<std::string>& ids);

  core::TrafficCounters& counters_;
  const KeepDatabase keepDatabase_;
  const TrafficJournal journal_;

  RankedMutex<LockRank::UnchargedTraffic> mutex_;
  Batch next_ GUARDED_BY(mutex_);
  std::vector<Batch> sent_ GUARDED_BY(mutex_);  // never changed, as the database may have them
  std::vector<std::string> charged_ GUARDED_BY(mutex_);  // batches whose receipts can go
  bool hasReadJournal_ GUARDED_BY(mutex_) = false;
  bool hasFiles_ GUARDED_BY(mutex_) = false;
};

}  // namespace changes
