// The job that keeps the servers of one protocol in step with the database, and has charged what they have
// counted. The core doesn't count their clients.
#pragma once

#include "base/threads/ranked_mutex.h"
#include "changes/traffic/charge.h"
#include "runtime/servers/sync.h"

namespace changes {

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
  };
  ServerTraffic(const Sources& sources, runtime::ProtocolSync& sync, Clock clock)
      : sources_(sources), sync_(sync), clock_(std::move(clock)) {}

  const std::string& Protocol() const { return sync_.Protocol; }

  // Returns nullopt if nothing could be charged. Logs its failures. Thread-safe.
  std::optional<ServerNews> Run();

  // Hands what the servers have counted to the charge, which has yet to book it.
  void Collect();

  // Ends the servers for good, and collects their last traffic.
  void End();

  // Stops the servers and drops what they have counted: call it when the clients' rows have been replaced,
  // and Charge::ForgetUncharged after it. The next run starts the servers again.
  void Forget();

 private:
  void showOnline(const std::vector<std::string>& emails, const std::vector<std::string>& inboundTags);

  const Sources sources_;
  runtime::ProtocolSync& sync_;
  const Clock clock_;

  RankedMutex<LockRank::ServerTraffic> mutex_;  // held until what was collected has reached the charge
  UnixMs lastNews_ GUARDED_BY(mutex_) = 0;
};

}  // namespace changes
