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

}  // namespace

void PeriodicResets::Run() {
  const auto calendars = store::Calendars::Read(sources_.Database, sources_.Settings, clock_().Now);
  if (logger::WarnIfFailed(calendars, "Failed to make traffic resets")) return;
  for (const store::Leader leader : {store::Leader::ThisPanel, store::Leader::Master})
    for (const ResetPeriod& period : ResetPeriods()) {
      if (leader == store::Leader::Master && !calendars->HasMaster()) continue;
      logger::WarnIfFailed(catchUp(period, {std::string(period.Name), leader, *calendars}),
                           "Failed to make {} traffic resets", period.Name);
    }
}

Result<void> PeriodicResets::catchUp(const ResetPeriod& period, const Group& group) {
  const Present present = clock_();
  const TimeZone& zone = group.Calendars.Of(group.Leader).Zone();
  const auto at = [&](UnixMs now) { return period.At(group.Calendars.TimeOf(group.Leader, now), zone); };
  const UnixMs current = at(present.Earliest);
  const bool isLed = group.Leader == store::Leader::Master;
  const std::string key = group.Policy + (isLed ? "ResetMadeOfMaster" : "ResetMade");
  const auto mark = Mark::Read(TRY(sources_.Settings.GetStored(key)).value_or(""));
  const auto setMark = [&] { return sources_.Settings.SetString(key, mark.value_or(Mark()).At(current)); };
  // Nothing tells a new panel what it has missed, nor one whose clock was ahead. A mark from before the
  // master came is that of an earlier one.
  const bool isOutdated = mark && isLed && mark->Last < at(group.Calendars.LedSince());
  if (!mark || isOutdated || mark->Last - current > period.Length)
    return present.IsCertain() ? setMark() : Result<void>();
  const UnixMs last = mark->Later <= current ? std::max(mark->Last, mark->Later) : mark->Last;
  if (current - last < period.Length) return {};

  const Due due{.Is = [&](std::int64_t resetDay) { return period.HasBegun(last, current, resetDay); },
                .At = period.BeginOf(current, zone)};
  Progress progress = unfinished_.Get()[key];
  const bool hasInbounds = TRY(resetInbounds(group, due, progress));
  const bool hasClients = TRY(resetClients(group, due, progress));
  const bool isOver = (hasInbounds && hasClients) || ++progress.Tries >= mostTries;
  const auto note = [&](Progress done) {
    const auto unfinished = unfinished_.Lock();
    (*unfinished)[key] = std::move(done);
  };
  note(std::move(progress));
  if (!isOver) return {};
  TRY(setMark());
  note({});
  return {};
}

// Returns whether all inbounds that are due have been reset.
Result<bool> PeriodicResets::resetInbounds(const Group& group, const Due& due, Progress& progress) {
  std::vector<Inbound> inbounds = TRY(store::GetInboundsByTrafficReset(sources_.Database, group.Policy));
  std::erase_if(inbounds, [&](const Inbound& inbound) {
    return group.Calendars.LeaderOf(inbound.Id) != group.Leader || !due.Is(inbound.TrafficResetDay) ||
           progress.Inbounds.contains(inbound.Id);
  });
  if (inbounds.empty()) return true;

  logger::Info("Running periodic traffic reset job for period: {} ({} matching inbounds)", group.Policy,
               inbounds.size());
  const auto answers = Parallel(
      inbounds.size(), inboundsAtOnce, [&](std::size_t i) { return resetInbound(inbounds[i], due.At); },
      [](std::size_t) { return "in periodic-traffic-reset"; });
  std::size_t count = 0;
  for (std::size_t i = 0; i < answers.size(); ++i)
    if (answers[i].value_or(false)) count += progress.Inbounds.insert(inbounds[i].Id).second;
  if (count) logger::Info("Periodic traffic reset completed: {} inbounds reset", count);
  sources_.EnforceLimits();
  return count == inbounds.size();
}

// Returns whether both the inbound and its clients were reset.
bool PeriodicResets::resetInbound(const Inbound& inbound, UnixMs dueAt) {
  const auto reset = sources_.Inbounds.ResetInboundTraffic(inbound.Id);
  if (!reset) logger::Warning("Failed to reset traffic for inbound {} : {}", inbound.Id, reset.error().Text);
  const auto clientsReset = sources_.ClientResets.ResetAllClientTraffics(inbound.Id, dueAt);
  if (!clientsReset)
    logger::Warning("Failed to reset traffic for all users of inbound {} : {}", inbound.Id,
                    clientsReset.error().Text);
  return reset && clientsReset;
}

// Resets the clients who have a cycle of their own, all at once: one by one, their inbounds would be
// rewritten for each of them. Returns whether it is done.
Result<bool> PeriodicResets::resetClients(const Group& group, const Due& due, Progress& progress) {
  if (progress.HasClients) return true;
  std::vector<std::string> emails;
  for (const store::ClientResetCycle& client :
       TRY(store::GetClientsByTrafficReset(sources_.Database, group.Policy)))
    if (due.Is(client.TrafficResetDay) && (client.Enable || client.Depleted()))
      emails.push_back(client.Email);
  const auto led = TRY(group.Calendars.LedClients(sources_.Database, emails));
  std::erase_if(emails, [&](const std::string& email) {
    return led.contains(email) != (group.Leader == store::Leader::Master);
  });
  if (emails.empty()) return true;

  logger::Info("Running periodic traffic reset job for period: {} ({} matching clients)", group.Policy,
               emails.size());
  const auto count = sources_.ClientResets.BulkResetTraffic(emails, due.At);
  if (!count)
    logger::Warning("Failed to reset traffic for client {}{} : {}", emails[0],
                    emails.size() > 1 ? fmt::format(" and {} more", emails.size() - 1) : "",
                    count.error().Text);
  else if (*count) logger::Info("Periodic traffic reset completed: {} clients reset", *count);
  progress.HasClients = count.has_value();
  return progress.HasClients;
}

}  // namespace changes
