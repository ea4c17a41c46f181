// How the core service changes the running core without a restart.
#include "base/logger.h"
#include "core/config/bind_conflicts.h"
#include "core/live/apply.h"
#include "core/service.h"

namespace core {
namespace {

constexpr std::chrono::seconds reconnectTime(2);

// The clients of a relay wait while it is replaced and all its accounts are tried. With tens of thousands
// that takes seconds, so changes that come one after the other are collected for this many times as long.
constexpr int pauseOfRelays = 5;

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

const LiveNote replaced{.Is = Presence::Removed, .IsConfirmed = true, .IsReplaced = true};

// The core reports success for a transparent proxy even if its listener doesn't work.
LiveNote noteOf(const InboundConfig& added) {
  return {.Is = Presence::Added,
          .IsConfirmed = !UsesTproxy(added),
          .Inbound = std::make_shared<InboundConfig>(added)};
}

void persist(Process& process, Config config) {
  process.SetConfig(std::move(config));
  if (const auto written = process.PersistConfig(); !written)
    logger::Warning("hot apply: failed to update config.json: {}", written.error().Text);
}

// Returns the running configuration with the relays of `effective`.
Config withRelaysOf(const Config& effective, const Config& running) {
  Config merged = running;
  std::erase_if(merged.InboundConfigs, [](const InboundConfig& inbound) { return inbound.TuicRelay; });
  for (const InboundConfig& inbound : effective.InboundConfigs)
    if (inbound.TuicRelay) merged.InboundConfigs.push_back(inbound);
  return merged;
}

// Selects from `built`, which has the messages of `first`, those of `second`. Returns false if one is
// missing.
bool keepHandlers(std::vector<Built>& built, const std::vector<Handler>& first,
                  const std::vector<Handler>& second) {
  std::vector<Built> kept;
  for (const Handler& handler : second) {
    const auto known = std::ranges::find(first, handler.Tag, &Handler::Tag);
    if (known == first.end()) return false;
    kept.push_back(built[static_cast<std::size_t>(known - first.begin())]);
  }
  built = std::move(kept);
  return true;
}

// Selects from `built`, which belongs to `first`, what `second` adds. Returns false if something is missing.
bool keepPieces(BuiltPieces& built, const HotDiff& first, const HotDiff& second) {
  if (!second.RoutingConfig) built.Routing.reset();
  return (built.Routing || !second.RoutingConfig) &&
         keepHandlers(built.Inbounds, first.AddedInbounds, second.AddedInbounds) &&
         keepHandlers(built.Outbounds, first.AddedOutbounds, second.AddedOutbounds);
}

Result<void> join(std::initializer_list<Result<void>> results) {
  std::vector<Error> errors;
  for (const Result<void>& result : results)
    if (!result) errors.push_back(result.error());
  return Combine(std::move(errors));
}

}  // namespace

Result<XrayService::Outcome> XrayService::tryHotApply(const Update& update) {
  Run& run = update.Of;
  std::optional<HotDiff> plan = ComputeHotDiff(update.Drift.Running, update.Next);
  if (!plan) {
    logger::Debug("hot apply: config change is not API-applicable, falling back to restart");
    return Outcome::NeedsRestart;
  }
  if (update.Changes.NeedsRestart(*plan, update.Next)) return Outcome::NeedsRestart;
  if (restartToDropClients(update, *plan)) {
    logger::Info("hot apply: clients left the config, restarting to drop their live sessions");
    return Outcome::NeedsRestart;
  }
  if (plan->Empty()) {
    TRY(keepRelays(run, update.Next));
    persist(*run.Process, update.Next);
    return Outcome::InStep;
  }
  if (relays_.RequiresOrdinaryRemoval(update.Drift.Running, plan->TuicRelayChanges))
    return Outcome::NeedsRestart;
  if (!run.Api) {
    if (plan->TuicRelayChanges.empty()) return Outcome::NeedsRestart;
    SetToNeedReconcile();
    return Fail("TUIC relay update requires the Xray HandlerService API");
  }
  // Test first: the old rules and inbounds are already gone by the time the core refuses their replacements.
  if (!plan->ChangesUsersOnly()) TRY(testConfig(update.Next));
  std::optional<BuiltPieces> built = BuildHotDiff(loader_, *plan);
  if (!built) return Outcome::NeedsRestart;
  if (const auto prepared = relays_.Prepare(update.Next, plan->TuicRelayChanges); !prepared) {
    logger::Info("hot apply: build the relays failed: {}", prepared.error().Text);
    return Outcome::NeedsRestart;
  }

  const bool dropsBridges = plan->RoutingConfig && !run.BridgeRules.empty();
  Result<Outcome> applied = apply(update, *std::move(plan), *std::move(built));
  if (!applied) SetToNeedReconcile();
  if (applied == Outcome::InStep && dropsBridges) restoreRouting(run);
  return applied;
}

// Replaces the relays first, then applies the rest of the plan.
Result<XrayService::Outcome> XrayService::apply(const Update& update, HotDiff plan, BuiltPieces built) {
  const std::lock_guard turn(restart_);
  Run& run = update.Of;
  if (!run.Process->IsRunning()) return Outcome::NeedsRestart;
  const auto staged = relays_.Stage(*run.Api, update.Drift.Running, update.Next, plan.TuicRelayChanges);
  if (!plan.TuicRelayChanges.empty()) {
    auto rest = ComputeHotDiff(withRelaysOf(staged->Effective, update.Drift.Running), staged->Effective);
    if (!rest || !rest->TuicRelayChanges.empty() || !keepPieces(built, plan, *rest)) {
      const Result<void> unplanned =
          Fail("independent Xray changes could not be planned after TUIC reconciliation");
      TRY(join({staged->Failures, staged->Rollback(*run.Api), unplanned}));
    }
    plan = *std::move(rest);
  }
  const bool applied = ApplyHotDiff(*run.Api, plan, built);
  {
    const std::lock_guard noted(change_);  // a concurrent live change must have made its note
    run.Notes.Doubt();
  }
  if (!applied) {
    run.Notes.LoseTrack();
    TRY(join({staged->Failures, staged->Rollback(*run.Api)}));
    return Outcome::NeedsRestart;
  }
  overrides_.Reapply(*run.Api, staged->Effective);
  persist(*run.Process, staged->Effective);
  TRY(staged->Failures);
  return Outcome::InStep;
}

void XrayService::FollowRelays() {
  if (!relaysPending_) return;
  const std::lock_guard turn(planning_);
  const auto now = [] { return std::chrono::steady_clock::now(); };
  const auto start = now();
  if (start < nextFollowing_) return;
  relaysPending_ = false;  // first, as more may change while the configuration is built
  if (const auto followed = followRelays(); !followed)
    logger::Info("the relays of the running core are not replaced yet: {}", followed.error().Text);
  nextFollowing_ = now() + pauseOfRelays * (now() - start);
}

// No live change concerns a relay, so the notes on them stay as they are.
Result<void> XrayService::followRelays() {
  const std::shared_ptr<Run> run = running();
  if (!run || !run->Api || manuallyStopped_) return {};
  const LiveChanges changes = run->Notes.Read();
  const Config stored = TRY(hooks_.GetXrayConfig());
  const Config recorded = *run->Process->GetConfig();
  // What holds for the clients of a relay must be there before them.
  if (stored.Policy != recorded.Policy || stored.RouterConfig != recorded.RouterConfig) return {};
  const Config next = withRelaysOf(stored, recorded);
  const std::optional<HotDiff> plan = ComputeHotDiff(recorded, next);
  if (!plan || plan->TuicRelayChanges.empty() || !plan->ChangesUsersOnly()) return {};
  if (relays_.RequiresOrdinaryRemoval(changes.Compare(recorded, stored).Running, plan->TuicRelayChanges))
    return {};
  TRY(relays_.Prepare(next, plan->TuicRelayChanges));

  const std::lock_guard turn(restart_);
  if (!run->Process->IsRunning() || manuallyStopped_) return {};
  const auto staged = relays_.Stage(*run->Api, recorded, next, plan->TuicRelayChanges);
  persist(*run->Process, staged->Effective);
  return staged->Failures;
}

Result<void> XrayService::change(const LiveSubject& subject, const LiveNote& wanted, const Call& call) {
  const bool wasRestarting = restarting_;
  const std::lock_guard turn(change_);
  std::shared_ptr<Run> run = running();
  if (!run || !run->Api) return notRunning();
  Result<void> done = run->Silent ? Fail("the core does not answer") : call(*run->Api);
  if (!done && done.error().Is(Unavailable)) {
    run = running();
    if (!run || !run->Api) return notRunning();
    run->Api->WaitUntilReady(reconnectTime);
    done = call(*run->Api);
  }
  if (const auto presence = presenceAfter(done, wanted.Is))
    run->Notes.Note(subject, *presence == wanted.Is ? wanted : LiveNote{*presence});

  // Thousands of changes may follow, and each would wait for its deadline.
  if (!done && !starting_ && isSilence(done.error())) {
    run->Silent = true;
    SetToNeedReconcile();
  }
  if (!wasRestarting && !restarting_) return done;
  // A concurrent RestartXray either read its configuration before this change was stored, or has applied the
  // change already.
  SetToNeedReconcile();
  return !done && isThereAlready(done.error()) ? Result<void>() : done;
}

Result<Built> XrayService::buildInbound(const InboundConfig& inbound) {
  if (!running()) return notRunning();
  Result<BuiltPieces> built = loader_.Build({.Inbounds = {ToJson(inbound)}});
  if (!built) logger::Debug("Failed to build inbound Detur: {}", built.error().Text);
  TRY(TryBind(inbound));
  if (MeetsOldHttp3Socket(inbound)) return Fail("the core needs a restart to free port {}", inbound.Port);
  return std::move(TRY(std::move(built)).Inbounds.front());
}

Result<void> XrayService::addBuilt(const InboundConfig& inbound, const Built& built) {
  bool isRefused = false;
  const Result<void> added = change({inbound.Tag}, noteOf(inbound), [&](CoreApi& api) {
    const Result<void> done = api.AddInbound(built);
    isRefused = !done && !isThereAlready(done.error()) && !isSilence(done.error());
    return done;
  });
  if (added) troubles_.ForgetLeftOut(inbound.Tag);
  // One that failed to listen keeps its tag. Once that is gone, it can be left out without a restart.
  if (isRefused) std::ignore = removeInbound(inbound.Tag, replaced);
  return added;
}

Result<void> XrayService::AddInbound(const InboundConfig& inbound) {
  return addBuilt(inbound, TRY(buildInbound(inbound)));
}

Result<void> XrayService::ReplaceInbound(const std::string& oldTag, const InboundConfig& inbound) {
  const Built built = TRY(buildInbound(inbound));
  if (removeInbound(oldTag, replaced))
    logger::Debug("Old inbound deleted on local: {}", oldTag);  // it may not have been there
  return addBuilt(inbound, built);
}

Result<void> XrayService::DelInbound(const std::string& tag) {
  return removeInbound(tag, {.Is = Presence::Removed, .IsConfirmed = true});
}

Result<void> XrayService::removeInbound(const std::string& tag, const LiveNote& note) {
  troubles_.ForgetLeftOut(tag);
  return change({tag}, note, [&](CoreApi& api) { return api.DelInbound(tag); });
}

Result<void> XrayService::AddUser(const std::string& protocol, const std::string& tag,
                                  const json::object& user) {
  const LiveNote note{.Is = Presence::Added, .IsConfirmed = true, .Account = LiveAccount(protocol, user)};
  return change({tag, std::string(FindText(user, "email"))}, note,
                [&](CoreApi& api) { return api.AddUser(protocol, tag, user); });
}

Result<void> XrayService::RemoveUser(const std::string& tag, const std::string& email) {
  return change({tag, email}, {.Is = Presence::Removed, .IsConfirmed = true},
                [&](CoreApi& api) { return api.RemoveUser(tag, email); });
}

}  // namespace core
