// The job that reads the core's counters every few seconds and has them charged. It also keeps track of who
// is online.
#pragma once

#include "changes/traffic/charge.h"
#include "changes/traffic/report.h"

namespace changes {

// What a run found, for the open pages.
struct TrafficNews {
  std::vector<core::Traffic> Tags;  // all inbounds and outbounds, with their bytes since the previous run
  std::vector<ClientTraffic> Moved;  // the clients that moved bytes; only Email, Up and Down are set
  std::vector<std::string> ActiveEmails;  // of Moved, then of those that are connected but idle
};

class XrayTrafficJob {
 public:
  struct Sources {
    store::Writer& Writer;
    core::XrayService& Xray;
    changes::Charge& Charge;
    TrafficReport& Report;
  };
  XrayTrafficJob(Sources sources, Clock clock) : sources_(sources), clock_(std::move(clock)) {}

  // Returns nullopt if the core isn't running or doesn't answer. Logs all other failures. Thread-safe.
  std::optional<TrafficNews> Run();

 private:
  void addIdleClients(std::vector<std::string>& active);

  const Sources sources_;
  const Clock clock_;
};

}  // namespace changes
