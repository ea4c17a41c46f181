// Keeps an eye on the machine and the core: their status, and the history of their figures.
//
// A job calls RefreshStatus and CoreMetrics.Sample every 2 s, and PersistSystemMetrics every minute. The
// machine's history is read back from its file when this is made; the core's begins empty. Any thread may use
// it.
#pragma once

#include "base/ranked_mutex.h"
#include "core/readings/metrics.h"
#include "core/service.h"
#include "host/fail2ban.h"
#include "host/machine_sampler.h"
#include "host/metric_history.h"
#include "store/panel/settings.h"

namespace host {

// The series of the two histories, beside the delays of observed outbounds.
bool IsSystemMetric(std::string_view name);
bool IsXrayMetric(std::string_view name);

class Monitor {
 public:
  struct Sources {
    const ::Environment& Environment;
    db::Database& Database;
    store::Settings& Settings;
    core::XrayService& Xray;
    const net::HttpClient& Http;
    EchoServices Echoes = {};
    host::Machine Machine = host::Machine();
  };
  struct Hooks {
    std::function<void(Event)> Publish = {};  // of outbounds that fail and recover
    std::function<bool()> AmneziaWGRuns = [] { return false; };
  };
  Monitor(Sources sources, Hooks hooks, Clock clock);

  // Takes a sample, and adds it to the history.
  Status RefreshStatus();

  // The last sample, with the core's state of this moment. Only the very first caller takes one.
  Status CurrentStatus();

  void PersistSystemMetrics() const;  // a failure is a warning, and the file stays as it was

  MetricHistory SystemHistory;
  MetricHistory CoreHistory;
  core::XrayMetricsService CoreMetrics;
  host::PublicAddress PublicAddress;
  host::Fail2ban Fail2ban;

 private:
  std::optional<Status> lastStatus() const;
  Status refresh();
  void addCore(Status& status) const;
  void addPanel(Status& status);
  void appendStatusSample(const Status& status);

  std::string systemMetricsStorePath() const;
  void restoreSystemMetrics();

  const Sources sources_;
  const Hooks hooks_;
  const Clock clock_;

  RankedMutex<LockRank::StatusSample> sampling_;
  MachineSampler machine_;

  mutable std::mutex lastMutex_;  // never held while a sample is taken
  std::optional<Status> last_;
};

}  // namespace host
