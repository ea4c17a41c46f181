// The job that keeps the servers of one protocol in step with the database, and charges what they have
// counted. The core doesn't count their clients.
//
// No byte is charged twice, whatever fails in between. Traffic that can't be charged when the panel ends is
// kept on disk, and charged by the next panel's first run. If the panel is killed, what it hasn't charged yet
// is lost.
#pragma once

#include "base/threads/ranked_mutex.h"
#include "changes/traffic/charge.h"
#include "changes/traffic/traffic_journal.h"
#include "runtime/servers/sync.h"

namespace changes {

struct CountedTraffic {
  std::string ID;
  std::vector<servers::ClientTrafficDelta> Deltas;

  static std::span<const Field> Fields();
};

// What a run found, for the open pages.
struct ServerNews {
  std::string Protocol;
  std::vector<ClientTraffic> Clients;  // those with traffic, and those that were active without any
  std::chrono::milliseconds Interval;  // in which that traffic flowed
};

class ServerTraffic {
 public:
  struct Sources {
    store::Writer& Writer;
    core::XrayService& Xray;
    changes::Charge& Charge;
    std::string JournalFolder;
  };
  ServerTraffic(const Sources& sources, runtime::ProtocolSync& sync, Clock clock)
      : sources_(sources), sync_(sync), journal_(sources.JournalFolder), clock_(std::move(clock)) {}

  const std::string& Protocol() const { return sync_.Protocol; }

  // Returns nullopt if nothing could be charged. Logs its failures. Thread-safe.
  std::optional<ServerNews> Run();

  // Ends the servers for good and charges their last traffic. Fails if that is left to the next panel, or
  // lost.
  Result<void> End();

  // Stops the servers and drops what they have counted, on disk too: call it when the clients' rows have been
  // replaced. The next run starts the servers again.
  void Forget();

 private:
  Result<void> chargeCounted(std::vector<ClientTraffic>& charged) REQUIRES(mutex_);
  Result<void> chargeOwed() REQUIRES(mutex_);
  Result<void> charge(const CountedTraffic& batch) REQUIRES(mutex_);
  Result<void> chargeJournal() REQUIRES(mutex_);
  void collect() REQUIRES(mutex_);
  void showOnline(const std::vector<std::string>& emails, const std::vector<std::string>& inboundTags);

  const Sources sources_;
  runtime::ProtocolSync& sync_;
  const TrafficJournal journal_;
  const Clock clock_;

  RankedMutex<LockRank::TrafficJournal> mutex_;
  std::optional<CountedTraffic> owed_ GUARDED_BY(mutex_);  // collected, but not known to be charged
  std::string settled_ GUARDED_BY(mutex_);  // the last batch that is known to be charged; its receipt can go
  UnixMs lastNews_ GUARDED_BY(mutex_) = 0;
};

}  // namespace changes
