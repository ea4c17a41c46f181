// Samples the core's metrics page: its memory use, and the results of its observatory's probes of outbounds.
//
// Samples go to time series, and changes of an outbound's health become events, both through the hooks. Call
// Sample from one thread at a time; the other methods are thread-safe.
#pragma once

#include <functional>
#include <map>
#include <optional>

#include "base/json/fields.h"
#include "base/mutex.h"
#include "base/threads/event_bus.h"
#include "net/http_client.h"

namespace core {

struct XrayMetricsState {
  bool Enabled = false;  // the last sample succeeded
  std::string Listen;
  std::string Reason;  // why the last sample failed

  static std::span<const Field> Fields();
};

// An outbound as the core's observatory sees it.
struct ObsTagSnapshot {
  std::string Tag;
  bool Alive = false;
  std::int64_t Delay = 0;  // ms; negative after a failed probe
  std::int64_t LastSeenTime = 0;
  std::int64_t LastTryTime = 0;
  std::int64_t UpdatedAt = 0;  // time of the sample, in Unix seconds

  static std::span<const Field> Fields();
};

class XrayMetricsService {
 public:
  struct Hooks {
    // Returns the core's configuration. Only its member "metrics" is read.
    std::function<Result<std::string>()> GetConfig;

    // Returns how many probes in a row must fail before "outbound.down" is published.
    std::function<Result<std::int64_t>()> GetOutboundDownThreshold;

    // Adds a point to a time series.
    std::function<void(const std::string& series, UnixMs now, double value)> Append;

    // Deletes the series of an outbound that is no longer observed. Runs under this object's mutex.
    std::function<void(const std::string& series)> Drop;

    // Publishes an event; may be empty. Runs under this object's mutex.
    std::function<void(Event)> Publish;
  };
  XrayMetricsService(const net::HttpClient& client, Hooks hooks)
      : client_(client), hooks_(std::move(hooks)) {}

  // Fetches the page once, with a timeout of 1.5 s. A failure changes nothing but State().
  void Sample(UnixMs now, const Context& context = {});

  XrayMetricsState State() const;

  // Returns the observed outbounds of the last successful sample, sorted by tag.
  std::vector<ObsTagSnapshot> ObservatorySnapshot() const;

  bool HasObservatoryTag(const std::string& tag) const;

  // Returns the name of the series with an outbound's delays, or nullopt if the tag is invalid.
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
  void watchHealth(const Snapshots& snapshots, std::int64_t threshold) REQUIRES(mutex_);
  std::int64_t threshold() const;

  const net::HttpClient& client_;
  const Hooks hooks_;

  mutable Mutex mutex_;
  XrayMetricsState state_ GUARDED_BY(mutex_);
  Snapshots snapshots_ GUARDED_BY(mutex_);
  std::map<std::string, OutboundHealth> health_ GUARDED_BY(mutex_);
};

}  // namespace core
