#include "core/live_core.h"

#include <thread>

#include "base/errand.h"
#include "base/logger.h"
#include "base/text.h"
#include "core/config/bind_conflicts.h"
#include "model/ports.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr auto reconnectTime = 2s;
constexpr auto readTime = 2s;

// The core lets go of a connection that was shut, and counts its last bytes.
constexpr auto untilCounted = 100ms;

// Over UDP the core lets go of it only when the client has been silent for long.
constexpr auto untilFaded = 40s;

// A restart cuts off everybody, so one is made for all who leave within this time.
constexpr auto untilRestart = 3min;

tl::unexpected<Error> notRunning() { return FailAs(XrayNotRunning, "local xray is not running"); }

bool isThereAlready(const Error& error) { return IsExistingTagErr(error) || IsUserExistsErr(error); }

bool isSilence(const Error& error) { return error.Is(Unavailable) || error.Is(Unanswered); }

// Returns the subject's state after a call, or nullopt if it existed already: whatever added it has recorded
// that.
std::optional<Presence> presenceAfter(const Result<void>& done, Presence wanted) {
  if (done) return wanted;
  if (wanted == Presence::Added && isThereAlready(done.error())) return std::nullopt;
  if (wanted == Presence::Removed && IsMissingHandlerErr(done.error())) return Presence::Missing;
  return Presence::Unknown;
}

const LiveNote removed{.Is = Presence::Removed, .IsConfirmed = true};

// The core reports success for a transparent proxy even if its listener doesn't work.
LiveNote noteOf(const InboundConfig& added) {
  return {.Is = Presence::Added,
          .IsConfirmed = !UsesTproxy(added),
          .Inbound = std::make_shared<InboundConfig>(added)};
}

}  // namespace

Result<void> LiveCore::change(const LiveSubject& subject, const LiveNote& wanted, const Call& callCore,
                              const Follow& follow) {
  // After an import, the core is restarted without what was stored before.
  const auto call = [&](CoreApi& api) -> Result<void> {
    TRY(Errand::Check());
    return callCore(api);
  };
  const bool wasPlanned = IsBeingPlanned;
  const std::lock_guard turn(Turn);
  std::shared_ptr<Run> run = sources_.Latest.Running();
  if (!run || !run->Api) return notRunning();
  Result<void> done = call(*run->Api);
  if (!done && done.error().Is(Unavailable)) {
    run = sources_.Latest.Running();
    if (!run || !run->Api) return notRunning();
    run->Api->WaitUntilReady(reconnectTime);
    done = call(*run->Api);
  }
  if (const auto presence = presenceAfter(done, wanted.Is))
    run->Notes.Note(subject, *presence == wanted.Is ? wanted : LiveNote{*presence});
  if (done) follow(*run->Served);

  if (!done && !sources_.Latest.IsStarting && isSilence(done.error()))
    sources_.Owed.Add(Debt::Comparison, "the core did not answer", 0s);
  if (!wasPlanned && !IsBeingPlanned) return done;
  // The comparison either read what is stored before this change, or has applied the change already.
  sources_.Owed.Add(Debt::Comparison, "a change met a restart", 0s);
  return !done && isThereAlready(done.error()) ? Result<void>() : done;
}

// Inbounds --------------------------------------------------------------------------------------------------

Result<Built> LiveCore::buildInbound(const InboundConfig& inbound) {
  if (!sources_.Latest.Running()) return notRunning();
  Result<BuiltPieces> built = sources_.Loader.Build({.Inbounds = {ToJson(inbound)}});
  if (!built) logger::Debug("Failed to build inbound Detur: {}", built.error().Text);
  TRY(TryBind(inbound));
  if (MeetsOldHttp3Socket(inbound)) return Fail("the core needs a restart to free port {}", inbound.Port);
  return std::move(TRY(std::move(built)).Inbounds.front());
}

Result<void> LiveCore::addBuilt(const InboundConfig& inbound, const Built& built,
                                const std::string& replaced) {
  bool isRefused = false;
  const auto add = [&](CoreApi& api) {
    const Result<void> done = api.AddInbound(built);
    isRefused = !done && !isThereAlready(done.error()) && !isSilence(done.error());
    return done;
  };
  const Result<void> added = change({inbound.Tag}, noteOf(inbound), add,
                                    [&](Roster& served) { served.PutInbound(inbound, replaced); });
  if (added) sources_.Troubles.ForgetLeftOut(inbound.Tag);
  // One that failed to listen keeps its tag. Once that is gone, it can be left out without a restart.
  if (isRefused) std::ignore = DelInbound(inbound.Tag);
  return added;
}

Result<void> LiveCore::AddInbound(const InboundConfig& inbound) {
  const Built built = TRY(buildInbound(inbound));
  prepare([&](const Roster& served) { return served.BeforeInbound(inbound); });
  return addBuilt(inbound, built, "");
}

Result<void> LiveCore::ReplaceInbound(const std::string& oldTag, const InboundConfig& inbound) {
  const Built built = TRY(buildInbound(inbound));
  prepare([&](const Roster& served) { return served.BeforeInbound(inbound, oldTag); });
  // Its clients stay connected until it is known whom its successor lacks.
  if (removeInbound(oldTag, [](Roster&) {}))
    logger::Debug("Old inbound deleted on local: {}", oldTag);  // it may not have been there
  Result<void> added = addBuilt(inbound, built, oldTag);
  if (const auto run = sources_.Latest.Running(); run && !added) run->Served->RemoveInbound(oldTag);
  return added;
}

Result<void> LiveCore::DelInbound(const std::string& tag) {
  return removeInbound(tag, [&](Roster& served) { served.RemoveInbound(tag); });
}

Result<void> LiveCore::removeInbound(const std::string& tag, const Follow& follow) {
  sources_.Troubles.ForgetLeftOut(tag);
  return change(
      {tag}, removed, [&](CoreApi& api) { return api.DelInbound(tag); }, follow);
}

// Users -----------------------------------------------------------------------------------------------------

Result<void> LiveCore::AddUser(const std::string& protocol, const std::string& tag,
                               const json::object& user) {
  prepare([&](const Roster& served) { return served.BeforeUser(protocol, user); });
  const LiveNote note{.Is = Presence::Added, .IsConfirmed = true, .Account = LiveAccount(protocol, user)};
  return change(
      {tag, std::string(FindText(user, "email"))}, note,
      [&](CoreApi& api) { return api.AddUser(protocol, tag, user); },
      [&](Roster& served) { served.AddUser(protocol, tag, user); });
}

Result<void> LiveCore::RemoveUser(const std::string& tag, const std::string& email) {
  return change(
      {tag, email}, removed, [&](CoreApi& api) { return api.RemoveUser(tag, email); },
      [&](Roster& served) { served.RemoveUser(tag, email); });
}

// Connections -----------------------------------------------------------------------------------------------

void LiveCore::EndLeavers(std::chrono::milliseconds settled) {
  const auto run = sources_.Latest.Running();
  if (!run) return;
  run->Endings.Readmit(run->Served->TakeReturned());  // first, as they may have left again since
  const std::vector<Leaver> leavers = run->Served->TakeLeavers(settled);
  if (!leavers.empty() && sources_.EndsConnections()) end(*run, leavers);
  if (!run->Api) return;
  completeFaded(*run);
  if (const std::string reason = run->Endings.Check(*run->Api); !reason.empty())
    sources_.Owed.Add(Debt::Restart, reason, untilRestart);
}

LiveCore::Outcome LiveCore::end(Run& run, const std::vector<Leaver>& leavers) {
  const std::string reason = run.Endings.End(leavers);
  if (!reason.empty()) {
    sources_.Owed.Add(Debt::Restart, reason, untilRestart);
    return Outcome::StillOpen;
  }
  std::vector<Leaver> gone = leavers;
  const auto fading = std::ranges::partition(gone, [](const Leaver& leaver) {
    return !(leaver.Door.Transports & Udp) || EndsWithItsUser(leaver.Door);
  });
  if (!fading.empty()) waitFor({.Of = run.Process, .Leavers = {fading.begin(), fading.end()}});
  gone.erase(fading.begin(), fading.end());
  if (run.Api) {
    std::this_thread::sleep_for(untilCounted);
    if (!sources_.Counters.Read(*run.Api, readTime)) return Outcome::Fading;
  }
  run.Served->NoteEnded(gone);
  return gone.size() == leavers.size() ? Outcome::Counted : Outcome::Fading;
}

void LiveCore::waitFor(Fading fading) {
  fading.Until = std::chrono::steady_clock::now() + untilFaded;
  const auto all = fading_.Lock();
  all->push_back(std::move(fading));
}

void LiveCore::completeFaded(Run& run) {
  const auto now = std::chrono::steady_clock::now();
  const auto isFaded = [&](const Fading& fading) { return fading.Until <= now; };
  if (const auto all = fading_.Lock(); std::ranges::none_of(*all, isFaded)) return;
  if (!sources_.Counters.Read(*run.Api, readTime)) return;  // the next call tries again
  std::vector<Fading> faded;
  {
    const auto all = fading_.Lock();
    const auto others = std::ranges::stable_partition(*all, isFaded);
    faded.assign(std::make_move_iterator(all->begin()), std::make_move_iterator(others.begin()));
    all->erase(all->begin(), others.begin());
  }
  for (const Fading& fading : faded) {
    if (fading.Of.lock() != run.Process) continue;  // that core is gone
    run.Served->NoteEnded(fading.Leavers);
    run.Served->Complete(fading.Names);
  }
}

void LiveCore::HandOver(Run& run, const std::function<Roster::Handover(const Roster&)>& find) {
  Roster::Handover names = find(*run.Served);
  if (names.Emails.empty() && names.Tags.empty()) return;
  if (!names.Holders.empty()) {
    EndLeavers(1s);  // all at once, as thousands of names may follow
    names = find(*run.Served);
  }
  const Outcome outcome = names.Holders.empty() ? Outcome::Counted : end(run, names.Holders);
  run.Served->HandOver(names);
  if (outcome == Outcome::Counted) run.Served->Complete(names);
  if (outcome == Outcome::Fading) waitFor({.Of = run.Process, .Names = names});
}

void LiveCore::prepare(const std::function<Roster::Handover(const Roster&)>& find) {
  if (const auto run = sources_.Latest.Running()) HandOver(*run, find);
}

}  // namespace core
