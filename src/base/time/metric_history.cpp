/*
 * Feeds each value to three tiers of its series, which differ in resolution. A tier sums up one
 * open interval and, when a value of another interval arrives, moves the mean to a bounded queue.
 * Aggregate copies the samples of one tier under the lock and averages them into buckets without
 * it. Snapshot and Restore carry closed intervals only, so a sum still open isn't saved.
 */
#include "base/time/metric_history.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace {

constexpr std::int64_t allowedBuckets[] = {2, 30, 60, 180, 360, 720, 1440, 2880, 10080};

// A snapshot is this line and then, for each tier of each series: length of the name, name, resolution,
// number of samples, and time and value of each. Every number has eight bytes.
constexpr std::string_view heading = "tolvi metrics 1\n";
// Numbers and samples are copied as raw memory, so the format relies on this byte order and on
// samples without padding.
static_assert(std::endian::native == std::endian::little && sizeof(MetricSample) == 16);

template <class T>
void put(std::string& bytes, const T& value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// The result points into the caller's buffer. The size is checked first because it may come from
// the snapshot itself; on failure `bytes` stays as it was.
Result<std::string_view> takeBytes(std::string_view& bytes, std::uint64_t size) {
  if (bytes.size() < size) return Fail("unexpected end of file");
  const std::string_view taken = bytes.substr(0, size);
  bytes.remove_prefix(size);
  return taken;
}

template <class T>
Result<T> takeFront(std::string_view& bytes) {
  T value;
  std::memcpy(&value, TRY(takeBytes(bytes, sizeof value)).data(), sizeof value);
  return value;
}

// Joins neighbours that fall into the same bucket, so samples out of order can yield a bucket
// twice. Each sample weighs the same, however many values it stands for. With a bucket of 60, the
// times 118, 120 and 122 give one mean at 60 and one at 120.
std::vector<MetricSample> meansOf(std::span<const MetricSample> samples, std::int64_t bucket) {
  std::vector<MetricSample> means;
  for (auto sample = samples.begin(); sample != samples.end();) {
    const auto first = sample;
    double sum = 0;
    for (; sample != samples.end() && sample->T / bucket == first->T / bucket; ++sample) sum += sample->V;
    means.push_back({first->T / bucket * bucket, sum / static_cast<double>(sample - first)});
  }
  return means;
}

}  // namespace

std::span<const Field> MetricSample::Fields() {
  static constexpr Field fields[] = {
      Key<&MetricSample::T>("t").Means("the start of the interval: Unix time in seconds"),
      Key<&MetricSample::V>("v")};
  return fields;
}

bool IsAllowedHistoryBucket(std::int64_t seconds) { return std::ranges::count(allowedBuckets, seconds) > 0; }

// At a resolution of 60, second 125 belongs to the interval that starts at 120.
void MetricHistory::Tier::Add(std::int64_t second, double value) {
  const std::int64_t start = second / Resolution * Resolution;
  // A clock that was set back closes the interval too, so `Closed` isn't strictly in order of
  // time. Without the test of the count, the first value would close an empty interval with a mean
  // of 0/0.
  if (OpenCount > 0 && start != OpenStart) {
    Close(Open());
    OpenSum = 0;
    OpenCount = 0;
  }
  OpenStart = start;
  OpenSum += value;
  ++OpenCount;
}

// Restore adds its samples through this as well, so an overlong snapshot keeps just its last ones.
void MetricHistory::Tier::Close(MetricSample sample) {
  Closed.push_back(sample);
  if (std::ssize(Closed) > Capacity) Closed.pop_front();
}

void MetricHistory::Append(const std::string& name, UnixMs time, double value) {
  if (!std::isfinite(value)) return;  // it would spoil every mean that it is part of
  const LockGuard lock(mutex_);
  for (Tier& tier : series_[name].Tiers) tier.Add(time / 1000, value);
}

void MetricHistory::Drop(const std::string& name) {
  const LockGuard lock(mutex_);
  series_.erase(name);
}

// Returns the samples of the finest tier that covers this many seconds.
std::vector<MetricSample> MetricHistory::samplesOver(const std::string& name, std::int64_t seconds) const {
  const LockGuard lock(mutex_);
  const auto series = series_.find(name);
  if (series == series_.end()) return {};
  const auto& tiers = series->second.Tiers;
  // The search leaves out the last tier, so its end is the coarsest one, which serves when none
  // covers the time. 3600 seconds still fit the first tier (2 * 1800); 7200 need the second.
  const Tier& tier = *std::find_if(tiers.begin(), tiers.end() - 1,
                                   [&](const Tier& it) { return it.Resolution * it.Capacity >= seconds; });
  std::vector<MetricSample> samples(tier.Closed.begin(), tier.Closed.end());
  // The interval in progress counts with its mean so far, so the newest bucket doesn't lag behind.
  if (tier.OpenCount > 0) samples.push_back(tier.Open());
  return samples;
}

std::vector<MetricSample> MetricHistory::Aggregate(const std::string& name, std::int64_t bucket,
                                                   std::int64_t most, UnixMs now) const {
  // A bucket of 0 would be a division by zero in meansOf.
  if (bucket < 1 || most < 1) return {};
  const std::vector<MetricSample> samples = samplesOver(name, bucket * most);
  const std::int64_t cutoff = now / 1000 - bucket * most;
  // Searches backwards for the newest sample that is too old; base() is the one after it. If none
  // is too old, that is the first sample.
  const auto tooOld = std::find_if(samples.rbegin(), samples.rend(),
                                   [&](const MetricSample& sample) { return sample.T < cutoff; });
  std::vector<MetricSample> means = meansOf({tooOld.base(), samples.end()}, bucket);
  // A window that begins inside a bucket touches one more than `most`. With now at 150 s, buckets
  // of 60 and `most` 2, the cutoff is 30, and the buckets 0, 60 and 120 appear; the first is
  // incomplete and goes.
  if (std::ssize(means) > most) means.erase(means.begin(), means.end() - most);
  return means;
}

std::string MetricHistory::Snapshot() const {
  std::string bytes(heading);
  const LockGuard lock(mutex_);
  for (const auto& [name, series] : series_)
    for (const Tier& tier : series.Tiers) {
      put<std::uint64_t>(bytes, name.size());
      bytes += name;
      put(bytes, tier.Resolution);
      put<std::uint64_t>(bytes, tier.Closed.size());
      for (const MetricSample& sample : tier.Closed) put(bytes, sample);
    }
  return bytes;
}

Result<void> MetricHistory::Restore(std::string_view snapshot) {
  if (!snapshot.starts_with(heading)) return Fail("not a history of metrics");
  snapshot.remove_prefix(heading.size());
  // Filled apart from `series_`, since each TRY below may return halfway.
  std::map<std::string, Series> restored;
  while (!snapshot.empty()) {
    const auto nameSize = TRY(takeFront<std::uint64_t>(snapshot));
    auto& tiers = restored[std::string(TRY(takeBytes(snapshot, nameSize)))].Tiers;
    // Samples of a resolution that no tier has are still read, to reach the next entry, and then
    // dropped.
    const auto tier = std::ranges::find(tiers, TRY(takeFront<std::int64_t>(snapshot)), &Tier::Resolution);
    for (auto count = TRY(takeFront<std::uint64_t>(snapshot)); count > 0; --count) {
      const auto sample = TRY(takeFront<MetricSample>(snapshot));
      if (tier != tiers.end()) tier->Close(sample);
    }
  }
  const LockGuard lock(mutex_);
  // Replaces a series as a whole, with its open intervals. Series that the snapshot lacks stay.
  for (auto& [name, series] : restored) series_[name] = std::move(series);
  return {};
}
