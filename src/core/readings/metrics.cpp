/*
 * Fetches the core's metrics page, passes memory figures and outbound delays to the history hooks,
 * and derives events from outbounds that fail or recover. Sample drives it all: it looks up the
 * address, requests the page, parses it and hands the observations to applyObservatory, which
 * compares them with the previous ones. The request runs without `mutex_`, which guards the state,
 * the snapshots and the health records, so readers don't wait for the network.
 */
#include "core/readings/metrics.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "core/config/own_outbounds.h"
#include "model/events.h"
#include "model/meanings.h"

namespace core {
namespace {

constexpr std::chrono::milliseconds patience(1500);
// 64 × 2^20 = 67,108,864 bytes.
constexpr std::size_t pageLimit = 64 << 20;  // it also holds the counters of every client
// In bytes, so a tag in a script with multi-byte characters may have fewer characters.
constexpr std::size_t longestTag = 128;
constexpr std::int64_t usualThreshold = 3;

// One observed outbound, as it appears on the page.
struct Observation {
  bool Alive = false;
  std::int64_t Delay = 0;
  std::int64_t LastSeenTime = 0;
  std::int64_t LastTryTime = 0;
  std::string OutboundTag;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Observation::Alive>("alive"),
        Key<&Observation::Delay>("delay"),
        Key<&Observation::LastSeenTime>("last_seen_time"),
        Key<&Observation::LastTryTime>("last_try_time"),
        Key<&Observation::OutboundTag>("outbound_tag"),
    };
    return fields;
  }
};

struct MemStats {
  double HeapAlloc = 0;
  double Sys = 0;
  double HeapObjects = 0;
  std::int64_t NumGC = 0;
  std::vector<std::int64_t> PauseNs;  // a ring, one entry for each collection

  double LastPause() const {
    // Collection n is stored at (n - 1) mod 256: the first at 0, the 256th at 255, the 257th at 0
    // again and the 300th at 43. Without a collection, or with a list too short for the index, the
    // pause is 0.
    if (NumGC <= 0) return 0;
    const auto last = static_cast<std::size_t>(NumGC - 1) % 256;
    return last < PauseNs.size() ? static_cast<double>(PauseNs[last]) : 0;
  }

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&MemStats::HeapAlloc>("HeapAlloc"),     Key<&MemStats::Sys>("Sys"),
        Key<&MemStats::HeapObjects>("HeapObjects"), Key<&MemStats::NumGC>("NumGC"),
        Key<&MemStats::PauseNs>("PauseNs"),
    };
    return fields;
  }
};

// Accepts 1 to 128 bytes of well-formed characters without control characters. Tags that pass
// become part of history keys.
bool validObsTag(std::string_view tag) {
  if (tag.empty() || tag.size() > longestTag) return false;
  for (std::size_t size = 0; !tag.empty(); tag.remove_prefix(size)) {
    size = CharacterSize(tag);
    if (size == 0) return false;
    // One-byte controls are those below 0x20 and 0x7F. The two-byte ones, U+0080 to U+009F, are
    // encoded as C2 80 to C2 9F: C2 85 is refused, C2 A0 accepted.
    const bool control = size == 1 ? tag[0] < ' ' || tag[0] == 0x7F
                                   : tag.starts_with('\xC2') && static_cast<unsigned char>(tag[1]) < 0xA0;
    if (control) return false;
  }
  return true;
}

struct Page {
  MemStats Memory;
  std::map<std::string, ObsTagSnapshot> Observatory;  // by tag
};

Result<std::map<std::string, ObsTagSnapshot>> readObservatory(std::string_view text, UnixMs now) {
  std::map<std::string, ObsTagSnapshot> snapshots;
  for (const RawMember& member : TRY(SplitJsonObject(text))) {
    const Observation seen =
        member.Value == "null" ? Observation() : TRY(FromJson<Observation>(member.Value));
    const std::string tag = seen.OutboundTag.empty() ? member.Key : seen.OutboundTag;
    const bool isOperators = OperatorsTag(tag) == tag;  // and no copy of such an outbound
    // Every tag in the result has passed validObsTag, on which applyObservatory relies when it
    // dereferences ObsHistoryKey. If two members give the same tag, the later one wins. `now` is
    // in milliseconds, UpdatedAt in seconds.
    if (isOperators && validObsTag(tag))
      snapshots[tag] = {tag, seen.Alive, seen.Delay, seen.LastSeenTime, seen.LastTryTime, now / 1000};
  }
  return snapshots;
}

// Skips the counters, which are most of the page.
Result<Page> readPage(std::string_view text, UnixMs now) {
  Page page;
  for (const RawMember& member : TRY(SplitJsonObject(text))) {
    // A null or absent section leaves its defaults: zeros for the memory, no outbounds for the
    // observatory.
    if (member.Value == "null") continue;
    if (member.Key == "memstats") page.Memory = TRY(FromJson<MemStats>(member.Value));
    if (member.Key == "observatory") page.Observatory = TRY(readObservatory(member.Value, now));
  }
  return page;
}

}  // namespace

std::span<const Field> XrayMetricsState::Fields() {
  static constexpr Field fields[] = {
      Key<&XrayMetricsState::Enabled>("enabled"),
      Key<&XrayMetricsState::Listen>("listen"),
      Key<&XrayMetricsState::Reason>("reason").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> ObsTagSnapshot::Fields() {
  static constexpr Field fields[] = {
      Key<&ObsTagSnapshot::Tag>("tag"),
      Key<&ObsTagSnapshot::Alive>("alive"),
      Key<&ObsTagSnapshot::Delay>("delay").Means("in milliseconds; negative after a failed probe"),
      Key<&ObsTagSnapshot::LastSeenTime>("lastSeenTime").Means(InUnixSeconds),
      Key<&ObsTagSnapshot::LastTryTime>("lastTryTime").Means(InUnixSeconds),
      Key<&ObsTagSnapshot::UpdatedAt>("updatedAt").Means(InUnixSeconds),
  };
  return fields;
}

void XrayMetricsService::Sample(UnixMs now, const Context& context) {
  std::string listen;
  // `listen` is filled as soon as the address is known, so the state shows it even if the request
  // then fails.
  const Result<void> sampled = sample(context, now, listen);
  LockGuard lock(mutex_);
  // A failure is logged when its text differs from the last one, not at each sample. A success
  // empties the reason, so the same failure is logged again after it.
  if (!sampled && sampled.error().Text != state_.Reason)
    logger::Debug("xray metrics unavailable: {}", sampled.error().Text);
  state_ = {sampled.has_value(), listen, sampled ? "" : sampled.error().Text};
}

Result<void> XrayMetricsService::sample(const Context& context, UnixMs now, std::string& listen) {
  listen = TRY(discoverListen());
  if (listen.empty()) return Fail("metrics block not configured in xray template");
  const net::Response answer = TRY(client_.Send(context, {.Url = "http://" + listen + "/debug/vars",
                                                          .AllowPrivate = true,
                                                          .Time = patience,
                                                          .BodyLimit = pageLimit}));
  if (answer.Status != 200) return Fail("HTTP {}", answer.Status);
  // The whole page is parsed before the first Append, so a malformed one adds nothing to the
  // histories.
  Page page = TRY(readPage(answer.Body, now));
  hooks_.Append("xrAlloc", now, page.Memory.HeapAlloc);
  hooks_.Append("xrSys", now, page.Memory.Sys);
  hooks_.Append("xrHeapObjects", now, page.Memory.HeapObjects);
  hooks_.Append("xrNumGC", now, static_cast<double>(page.Memory.NumGC));
  hooks_.Append("xrPauseNs", now, page.Memory.LastPause());
  applyObservatory(now, std::move(page.Observatory));
  return {};
}

Result<std::string> XrayMetricsService::discoverListen() const {
  // The configuration is read anew for each sample, so a changed address takes effect at the next
  // one.
  const json::object config = TRY(ParseJsonObject(TRY(hooks_.GetConfig())));
  const json::object* metrics = FindObject(config, "metrics");
  return Trim(metrics ? FindText(*metrics, "listen") : "");
}

void XrayMetricsService::applyObservatory(UnixMs now, Snapshots snapshots) {
  for (const auto& [tag, snapshot] : snapshots)
    hooks_.Append(*ObsHistoryKey(tag), now, static_cast<double>(snapshot.Delay));
  // Read before locking, so that this hook doesn't run under `mutex_`. Publish and Drop do run
  // under it and must not call back into methods that lock it.
  const std::int64_t failures = threshold();
  LockGuard lock(mutex_);
  if (hooks_.Publish) watchHealth(snapshots, failures);
  // Needs the old snapshots, so it comes before they are replaced. Outbounds that have left the
  // page lose their history.
  for (const auto& [tag, old] : snapshots_)
    if (!snapshots.contains(tag)) hooks_.Drop(*ObsHistoryKey(tag));
  snapshots_ = std::move(snapshots);
}

std::int64_t XrayMetricsService::threshold() const {
  const std::int64_t stored = hooks_.GetOutboundDownThreshold().value_or(usualThreshold);
  // Zero, a negative number or a failed read gives the usual 3.
  return stored > 0 ? stored : usualThreshold;
}

// Counts failed probes in a row and reports each change once. With a threshold of 3, failures
// tried at 100, 160 and 220 send "outbound.down" at the third; one at 280 sends nothing more, and
// a success at 340 sends "outbound.up" and resets the streak. The caller holds `mutex_`.
void XrayMetricsService::watchHealth(const Snapshots& snapshots, std::int64_t threshold) {
  std::vector<Event> events;
  const auto add = [&](const char* type, const ObsTagSnapshot& snapshot, const std::string& error) {
    events.push_back(
        {.Type = type, .Source = snapshot.Tag, .Data = OutboundHealthData{snapshot.Delay, error}});
  };
  for (const auto& [tag, snapshot] : snapshots) {
    OutboundHealth& health = health_[tag];
    // The page may show the same probe in several samples. Comparing the time of the try makes the
    // streak count probes, not samples; 0 means that there was no try yet.
    if (snapshot.LastTryTime == 0 || snapshot.LastTryTime == health.LastTry) continue;
    health.LastTry = snapshot.LastTryTime;
    if (snapshot.Alive) {
      // A recovery is announced only after an announced failure, so a streak that ended below the
      // threshold passes in silence.
      if (health.Notified) {
        add("outbound.up", snapshot, "");
        logger::Info("Outbound {} works again", Quoted(tag));
      }
      health.FailStreak = 0;
      health.Notified = false;
    } else if (++health.FailStreak >= threshold && !health.Notified) {
      add("outbound.down", snapshot, snapshot.Delay < 0 ? "probe failed" : "");
      logger::Warning("Outbound {} gets no answers", Quoted(tag));
      health.Notified = true;
    }
  }
  // An outbound that comes back later starts with a fresh streak.
  std::erase_if(health_, [&](const auto& entry) { return !snapshots.contains(entry.first); });
  PublishTogether(hooks_.Publish, events);
}

XrayMetricsState XrayMetricsService::State() const {
  LockGuard lock(mutex_);
  return state_;
}

std::vector<ObsTagSnapshot> XrayMetricsService::ObservatorySnapshot() const {
  LockGuard lock(mutex_);
  std::vector<ObsTagSnapshot> list;
  for (const auto& [tag, snapshot] : snapshots_) list.push_back(snapshot);
  return list;
}

bool XrayMetricsService::HasObservatoryTag(const std::string& tag) const {
  LockGuard lock(mutex_);
  return snapshots_.contains(tag);
}

std::optional<std::string> XrayMetricsService::ObsHistoryKey(std::string_view tag) {
  // For example, the tag "proxy" gives "xrObs.proxy.delay". A tag that can't be in the snapshots
  // gives nullopt.
  if (!validObsTag(tag)) return std::nullopt;
  return fmt::format("xrObs.{}.delay", tag);
}

}  // namespace core
