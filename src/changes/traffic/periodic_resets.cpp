#include "changes/traffic/periodic_resets.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "store/traffic/resets.h"
#include "store/views/inbound_lists.h"

namespace changes {
namespace {

constexpr int inboundsAtOnce = 8;
constexpr int mostTries = 3;  // while the database answers

constexpr UnixMs hourLength = 3'600'000;
constexpr UnixMs dayLength = 24 * hourLength;

// Returns when the current hour has begun.
UnixMs hourAt(UnixMs now, const TimeZone& zone) {
  const CivilTime time = zone.At(now);
  return (now / 1000 - time.Minute * 60 - time.Second) * 1000;
}

// Returns the zone's date as a midnight in UTC. Whatever the zone becomes, each date then comes once.
UnixMs dateAt(UnixMs now, const TimeZone& zone) {
  const CivilTime time = zone.At(now);
  return TimeZone::Utc().Moment({.Year = time.Year, .Month = time.Month, .Day = time.Day});
}

// The hour or date for which resets were last made. After the clock was set back, also the later one for
// which they were made before, so that they aren't made again when that comes round.
struct Mark {
  UnixMs Last = 0;
  UnixMs Later = 0;

  static std::optional<Mark> Read(std::string_view text) {
    const std::size_t end = text.find(' ');
    const auto last = ParseInteger(text.substr(0, end));
    if (!last) return std::nullopt;
    return Mark{*last, end == text.npos ? 0 : ParseInteger(text.substr(end + 1)).value_or(0)};
  }

  std::string At(UnixMs current) const {
    const UnixMs latest = std::max(Last, Later);
    return latest > current ? fmt::format("{} {}", current, latest) : std::to_string(current);
  }
};

bool onEachDate(std::int64_t, const CivilTime&) { return true; }
bool onSundays(std::int64_t, const CivilTime& date) { return date.Weekday == 0; }

}  // namespace

// When resets with this policy are due: at the beginning of each hour, or on some of the dates.
struct PeriodicResets::Period {
  const char* Policy;
  const char* Mark;  // the setting that holds the hour or date for which resets were last made
  UnixMs (*At)(UnixMs now, const TimeZone& zone);
  UnixMs Length;
  bool (*IsDueOn)(std::int64_t resetDay, const CivilTime& date);

  // Whether a reset was due after `last`, and until `current`. No two are more than 31 days apart.
  bool IsDue(UnixMs last, UnixMs current, std::int64_t resetDay) const {
    for (UnixMs one = std::max(last, current - 31 * dayLength); (one += Length) <= current;)
      if (IsDueOn(resetDay, TimeZone::Utc().At(one))) return true;
    return false;
  }
};

bool MonthlyResetDue(std::int64_t day, const CivilTime& date) {
  const auto lastDay = (std::chrono::year(date.Year) / date.Month / std::chrono::last).day();
  return date.Day == std::clamp<std::int64_t>(day, 1, static_cast<unsigned>(lastDay));
}

void PeriodicResets::Run() {
  static constexpr Period periods[] = {{"hourly", "hourlyResetMade", hourAt, hourLength, onEachDate},
                                       {"daily", "dailyResetMade", dateAt, dayLength, onEachDate},
                                       {"weekly", "weeklyResetMade", dateAt, dayLength, onSundays},
                                       {"monthly", "monthlyResetMade", dateAt, dayLength, MonthlyResetDue}};
  const auto zone = sources_.Settings.GetTimeLocation();
  for (const Period& period : periods)
    if (const auto done = zone ? catchUp(period, *zone) : tl::unexpected(zone.error()); !done)
      logger::Warning("Failed to make {} traffic resets: {}", period.Policy, done.error().Text);
}

Result<void> PeriodicResets::catchUp(const Period& period, const TimeZone& zone) {
  const Present present = clock_();
  const UnixMs current = period.At(present.Earliest, zone);
  const auto mark = Mark::Read(TRY(sources_.Settings.GetStored(period.Mark)).value_or(""));
  const auto setMark = [&] {
    return sources_.Settings.SetString(period.Mark, mark.value_or(Mark()).At(current));
  };
  // Nothing tells a new panel what it has missed, nor one whose clock was ahead.
  if (!mark || mark->Last - current > period.Length) return present.IsCertain() ? setMark() : Result<void>();
  const UnixMs last = mark->Later <= current ? std::max(mark->Last, mark->Later) : mark->Last;
  if (current - last < period.Length) return {};

  const IsDue isDue = [&](std::int64_t resetDay) { return period.IsDue(last, current, resetDay); };
  Progress progress = unfinished_.Get()[period.Policy];
  const bool hasInbounds = TRY(resetInbounds(period.Policy, isDue, progress));
  const bool hasClients = TRY(resetClients(period.Policy, isDue, progress));
  const bool isOver = (hasInbounds && hasClients) || ++progress.Tries >= mostTries;
  const auto note = [&](Progress done) {
    const auto unfinished = unfinished_.Lock();
    (*unfinished)[period.Policy] = std::move(done);
  };
  note(std::move(progress));
  if (!isOver) return {};
  TRY(setMark());
  note({});
  return {};
}

// Returns whether all inbounds that are due have been reset.
Result<bool> PeriodicResets::resetInbounds(const std::string& policy, const IsDue& isDue,
                                           Progress& progress) {
  std::vector<Inbound> inbounds = TRY(store::GetInboundsByTrafficReset(sources_.Database, policy));
  std::erase_if(inbounds, [&](const Inbound& inbound) {
    return !isDue(inbound.TrafficResetDay) || progress.Inbounds.contains(inbound.Id);
  });
  if (inbounds.empty()) return true;

  logger::Info("Running periodic traffic reset job for period: {} ({} matching inbounds)", policy,
               inbounds.size());
  const auto answers = Parallel(
      inbounds.size(), inboundsAtOnce, [&](std::size_t i) { return resetInbound(inbounds[i]); },
      [](std::size_t) { return "in periodic-traffic-reset"; });
  std::size_t count = 0;
  for (std::size_t i = 0; i < answers.size(); ++i)
    if (answers[i].value_or(false)) count += progress.Inbounds.insert(inbounds[i].Id).second;
  if (count) logger::Info("Periodic traffic reset completed: {} inbounds reset", count);
  sources_.EnforceLimits();
  return count == inbounds.size();
}

// Returns whether both the inbound and its clients were reset.
bool PeriodicResets::resetInbound(const Inbound& inbound) {
  const auto reset = sources_.Inbounds.ResetInboundTraffic(inbound.Id);
  if (!reset) logger::Warning("Failed to reset traffic for inbound {} : {}", inbound.Id, reset.error().Text);
  const auto clientsReset = sources_.ClientResets.ResetAllClientTraffics(inbound.Id);
  if (!clientsReset)
    logger::Warning("Failed to reset traffic for all users of inbound {} : {}", inbound.Id,
                    clientsReset.error().Text);
  return reset && clientsReset;
}

// Resets the clients who have a cycle of their own, all at once: one by one, their inbounds would be
// rewritten for each of them. Returns whether it is done.
Result<bool> PeriodicResets::resetClients(const std::string& policy, const IsDue& isDue, Progress& progress) {
  if (progress.HasClients) return true;
  std::vector<std::string> emails;
  for (const store::ClientResetCycle& client :
       TRY(store::GetClientsByTrafficReset(sources_.Database, policy)))
    if (isDue(client.TrafficResetDay) && (client.Enable || client.Depleted())) emails.push_back(client.Email);
  if (emails.empty()) return true;

  logger::Info("Running periodic traffic reset job for period: {} ({} matching clients)", policy,
               emails.size());
  const auto count = sources_.ClientResets.BulkResetTraffic(emails);
  if (!count)
    logger::Warning("Failed to reset traffic for client {}{} : {}", emails[0],
                    emails.size() > 1 ? fmt::format(" and {} more", emails.size() - 1) : "",
                    count.error().Text);
  else if (*count) logger::Info("Periodic traffic reset completed: {} clients reset", *count);
  progress.HasClients = count.has_value();
  return progress.HasClients;
}

}  // namespace changes
