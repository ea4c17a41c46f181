// Series of numbers by name, in bounded memory: the last hour in steps of 2 s, two days in minutes, and a
// week in steps of ten minutes.
//
//   history.Append("cpu", now, 12.5);
//   const auto lastHour = history.Aggregate("cpu", 60, 60, now);
//
// Thread-safe.
#pragma once

#include <array>
#include <deque>
#include <map>

#include "base/json/fields.h"
#include "base/mutex.h"
#include "base/time/time.h"

struct MetricSample {
  std::int64_t T = 0;  // start of the interval, in Unix seconds
  double V = 0;  // mean over the interval

  bool operator==(const MetricSample&) const = default;
  static std::span<const Field> Fields();
};

// Returns whether the API offers this bucket width.
bool IsAllowedHistoryBucket(std::int64_t seconds);

class MetricHistory {
 public:
  // Ignores NaN and infinite values.
  void Append(const std::string& name, UnixMs time, double value);

  void Drop(const std::string& name);

  // Returns the means of the newest `most` buckets of `bucket` seconds each, oldest first. Buckets without a
  // value are omitted.
  std::vector<MetricSample> Aggregate(const std::string& name, std::int64_t bucket, std::int64_t most,
                                      UnixMs now) const;

  // Serializes all completed intervals of all series.
  std::string Snapshot() const;

  // Replaces the series that the snapshot contains. Fails and changes nothing if it is corrupt.
  Result<void> Restore(std::string_view snapshot);

 private:
  // One series at one resolution.
  struct Tier {
    std::int64_t Resolution;  // seconds
    std::int64_t Capacity;
    std::deque<MetricSample> Closed;

    std::int64_t OpenStart = 0;
    double OpenSum = 0;
    std::int64_t OpenCount = 0;

    void Add(std::int64_t second, double value);
    void Close(MetricSample sample);
    MetricSample Open() const { return {OpenStart, OpenSum / static_cast<double>(OpenCount)}; }
  };
  struct Series {
    std::array<Tier, 3> Tiers = {{{2, 1800}, {60, 2880}, {600, 1008}}};
  };

  std::vector<MetricSample> samplesOver(const std::string& name, std::int64_t seconds) const;

  mutable Mutex mutex_;
  std::map<std::string, Series> series_ GUARDED_BY(mutex_);
};
