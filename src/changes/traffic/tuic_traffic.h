// The job that keeps the TUIC servers in step with the database, and charges what they have counted. The core
// doesn't count their clients.
//
// Each byte is charged once, whatever fails in between. Traffic that can't be charged when the panel ends is
// kept on disk, and charged by the next panel's first run.
#pragma once

#include "base/ranked_mutex.h"
#include "changes/traffic/charge.h"
#include "changes/traffic/tuic_journal.h"
#include "runtime/servers/tuic_sync.h"

namespace changes {

// What a run found, for the open pages.
struct TuicNews {
  std::vector<ClientTraffic> Clients;  // those with traffic, and those that were active without any
  std::chrono::milliseconds Interval;  // in which that traffic flowed
};

class TuicTraffic {
 public:
  struct Sources {
    store::Writer& Writer;
    runtime::TuicSync& Sync;
    servers::tuic::Servers& Servers;
    core::XrayService& Xray;
    changes::Charge& Charge;
  };
  TuicTraffic(Sources sources, std::string journalFolder, Clock clock)
      : sources_(sources), journal_(std::move(journalFolder)), clock_(std::move(clock)) {}

  // Returns nullopt if nothing could be charged. Logs its failures. Thread-safe.
  std::optional<TuicNews> Run();

  // Charges the last traffic, after the servers have stopped. Fails if it is left to the next panel, or lost.
  Result<void> FlushStoppedTraffic();

 private:
  Result<void> chargeCounted(std::vector<ClientTraffic>& charged);
  Result<void> chargeOwed();
  Result<void> addTuicTrafficBatch(const TuicBatch& batch);
  void collect();
  void showOnline(const std::vector<std::string>& emails, const std::vector<std::string>& inboundTags);

  const Sources sources_;
  const TuicJournal journal_;
  const Clock clock_;

  RankedMutex<LockRank::TrafficJournal> mutex_;
  std::optional<TuicBatch> owed_;  // collected, but not known to be charged
  std::string settled_;  // the last batch that is known to be charged; its receipt can go
  UnixMs lastNews_ = 0;
};

}  // namespace changes
