// The core's own figures, read from its metrics page every 2 s: memory, and how its outbounds answer probes.
//
// The series and the events go to whoever is handed in. One thread samples; any may read.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>

#include "base/event_bus.h"
#include "base/fields.h"
#include "net/http_client.h"

namespace core {

struct XrayMetricsState {
  bool Enabled = false;  // the last sample succeeded
  std::string Listen;
  std::string Reason;  // why it didn't

  static std::span<const Field> Fields();
};

// An outbound as the core's observatory sees it.
struct ObsTagSnapshot {
  std::string Tag;
  bool Alive = false;
  std::int64_t Delay = 0;  // ms; negative after a failed probe
  std::int64_t LastSeenTime = 0;
  std::int64_t LastTryTime = 0;
  std::int64_t UpdatedAt = 0;  // second of the sample

  static std::span<const Field> Fields();
};

class XrayMetricsService {
 public:
  struct Hooks {
    std::function<Result<std::string>()> GetXrayConfigTemplate;
    std::function<Result<std::int64_t>()> GetOutboundDownThreshold;
    std::function<void(const std::string& series, UnixMs now, double value)> Append;
    std::function<void(const std::string& series)> Drop;
    std::function<void(Event)> Publish;
  };
  XrayMetricsService(const net::HttpClient& client, Hooks hooks)
      : client_(client), hooks_(std::move(hooks)) {}

  void Sample(UnixMs now, const Context& context = {});  // one that fails changes nothing but the state

  XrayMetricsState State() const;
  std::vector<ObsTagSnapshot> ObservatorySnapshot() const;  // sorted by tag
  bool HasObservatoryTag(const std::string& tag) const;

  // The series with an outbound's delays; absent for what can be no tag.
  static std::optional<std::string> ObsHistoryKey(std::string_view tag);

 private:
  struct OutboundHealth {
    std::int64_t LastTry = 0;
    std::int64_t FailStreak = 0;
    bool Notified = false;
  };
  using Snapshots = std::map<std::string, ObsTagSnapshot>;

  Result<std::string> discoverListen() const;
  Result<void> sample(const Context& context, UnixMs now, std::string& listen);
  void applyObservatory(UnixMs now, Snapshots snapshots);
  void watchHealth(const Snapshots& snapshots, std::int64_t threshold);
  std::int64_t threshold() const;

  const net::HttpClient& client_;
  const Hooks hooks_;

  mutable std::mutex mutex_;
  XrayMetricsState state_;
  Snapshots snapshots_;
  std::map<std::string, OutboundHealth> health_;
};

}  // namespace core
