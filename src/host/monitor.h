// Monitors the machine and the core: their current status, and the history of their metrics.
//
// Periodic jobs call RefreshStatus and CoreMetrics.Sample every 2 s, and PersistSystemMetrics every minute.
// The constructor loads SystemHistory from its file; CoreHistory starts empty. Thread-safe.
#pragma once

#include <set>

#include "base/threads/guarded.h"
#include "base/threads/ranked_mutex.h"
#include "base/time/metric_history.h"
#include "core/readings/metrics.h"
#include "core/service.h"
#include "db/disk_reserve.h"
#include "host/fail2ban.h"
#include "host/machine_sampler.h"
#include "store/panel/settings.h"

namespace host {

// Returns whether this names a series of SystemHistory.
bool IsSystemMetric(std::string_view name);

// Returns whether this names a series of CoreHistory, other than the delays of observed outbounds.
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
    ContainerReader Container = ContainerReader();
  };

  // None has a default, which would say that all is well where one is forgotten.
  struct Hooks {
    std::function<void(Event)> Publish;  // called when an outbound fails or recovers
    std::function<bool()> AmneziaWGRuns;

    // Returns the inbounds that the panel's own servers can't serve.
    std::function<core::RefusedInbounds()> GetUnserved;

    // Returns what the disk of the database has run out of.
    std::function<db::DiskReserve::Lack()> GetDiskLack;
    std::function<bool()> HasClockJumped;

    // Returns what the monitor can't see itself.
    std::function<Troubles()> GetTroubles;

    // Returns the clients who are kept within their IP limits.
    std::function<std::set<std::string>()> GetBeyondIPs;
  };
  Monitor(Sources sources, Hooks hooks, Clock clock);

  // Takes a sample, and adds it to the history.
  Status RefreshStatus();

  // Returns the last sample, updated with the core's current state. Takes a sample only if there is none yet.
  Status CurrentStatus();

  // Returns the name under which SystemHistory keeps a metric. A container's CPU and swap have series of
  // their own, as they can't be compared with those of a whole machine.
  std::string SystemMetricKey(const std::string& name) const;

  // Writes SystemHistory to its file. A failure is logged and leaves the old file intact.
  void PersistSystemMetrics() const;

  MetricHistory SystemHistory;
  MetricHistory CoreHistory;
  core::XrayMetricsService CoreMetrics;
  host::PublicAddress PublicAddress;
  host::Fail2ban Fail2ban;

 private:
  Status refresh(MachineSampler& machine);
  void addCore(Status& status) const;
  void addPanel(Status& status);
  void appendStatusSample(const Status& status);

  std::string systemMetricsStorePath() const;
  void restoreSystemMetrics();

  const Sources sources_;
  const Hooks hooks_;
  const Clock clock_;

  Guarded<MachineSampler, RankedMutex<LockRank::StatusSample>> machine_;
  Guarded<std::optional<Status>> last_;
};

}  // namespace host
