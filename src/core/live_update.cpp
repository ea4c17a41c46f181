#include "core/live_update.h"

#include "base/logging/logger.h"
#include "core/live/apply.h"
#include "core/live/http3_port.h"

namespace core {
namespace {

// Returns the running configuration with the relays of `effective`.
Config withRelaysOf(const Config& effective, const Config& running) {
  Config merged = running;
  std::erase_if(merged.InboundConfigs, [](const InboundConfig& inbound) { return inbound.IsRelay; });
  for (const InboundConfig& inbound : effective.InboundConfigs)
    if (inbound.IsRelay) merged.InboundConfigs.push_back(inbound);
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

// Makes a plan's changes of inbounds, except where a live change was made since: that is at least as new as
// the plan, and the comparison that is owed after it sees to the rest. The inbound would otherwise be set up
// twice, and whoever has connected meanwhile would be cut off.
class PlannedInbounds {
 public:
  PlannedInbounds(const Update& update, const Config& next, LiveCore& live)
      : run_(update.Of), known_(update.Changes), next_(next), live_(live) {}

  Result<void> Remove(const std::string& tag) const {
    const LockGuard turn(live_.Turn);
    if (run_.Notes.HasChanged(tag, known_)) return {};
    TRY(RemoveInboundIfThere(*run_.Api, tag));
    if (!FindInbound(next_, tag)) run_.Served->RemoveInbound(tag);
    return {};
  }

  Result<void> Add(const std::string& tag, const Built& built) const {
    const LockGuard turn(live_.Turn);
    if (run_.Notes.HasChanged(tag, known_)) return {};
    const auto inbound = std::make_shared<const InboundConfig>(*FindInbound(next_, tag));
    FreeHttp3Port(*run_.Process, *inbound);
    TRY(AddInboundReconciling(*run_.Api, built, tag));
    run_.Notes.Note({tag}, {.Is = Presence::Added, .IsConfirmed = true, .Inbound = inbound});
    run_.Served->PutInbound(*inbound);
    return {};
  }

 private:
  Run& run_;
  const LiveChanges& known_;
  const Config& next_;
  LiveCore& live_;
};

void follow(Roster& served, const HotDiff& plan, const RelayChanges& relays, const Config& next) {
  for (const UserOp& user : plan.RemovedUsers) served.RemoveUser(user.Tag, user.Email);
  for (const UserOp& user : plan.AddedUsers) served.AddUser(user.Protocol, user.Tag, user.User);
  for (const auto& [previous, relay] : relays) {
    const InboundConfig* now = relay ? FindInbound(next, relay->Tag) : nullptr;
    if (now) served.PutInbound(*now);
    else if (previous && !FindInbound(next, previous->Tag)) served.RemoveInbound(previous->Tag);
  }
}

Result<void> join(std::initializer_list<Result<void>> results) {
  std::vector<Error> errors;
  for (const Result<void>& result : results)
    if (!result) errors.push_back(result.error());
  return Combine(std::move(errors));
}

void record(Run& run, Config config) {
  run.Process->SetConfig(std::move(config));
  logger::WarnIfFailed(run.Process->PersistConfig(), "hot apply: failed to update config.json");
}

}  // namespace

Result<void> LiveUpdater::Apply(const Planning&, const Update& update, HotDiff plan) {
  if (plan.Empty()) return keepRelays(update);
  if (sources_.Relays.RequiresOrdinaryRemoval(update.Running, plan.ChangedRelays))
    return FailAs(NeedsRestart, "a relay takes the place of an inbound");
  if (!update.Of.Api) {
    if (plan.ChangedRelays.empty()) return FailAs(NeedsRestart, "it has no API");
    sources_.Owed.Add(Debt::Comparison, "its relays", Owed::Soon);
    return Fail("TUIC relay update requires the Xray HandlerService API");
  }
  for (const Handler& added : plan.AddedInbounds)
    TRY(CheckHttp3Port(*update.Of.Process, *FindInbound(update.Next, added.Tag)));
  std::optional<BuiltPieces> built = BuildHotDiff(sources_.Loader, update.Of.Router, plan);
  if (!built) return FailAs(NeedsRestart, "the changes can't be sent to it");
  if (const auto prepared = sources_.Relays.Prepare(update.Next, plan.ChangedRelays); !prepared)
    return FailAs(NeedsRestart, "its relays can't be built: {}", prepared.error().Text);

  const Starter::Turn turn = sources_.Starter.Lock();
  const Result<void> applied = apply(turn, update, std::move(plan), *std::move(built));
  if (applied) logger::Info("Xray config changes applied through the core API, no restart needed");
  else if (!applied.error().Is(NeedsRestart))
    sources_.Owed.Add(Debt::Comparison, "changes that have failed", Owed::Soon);
  return applied;
}

// Replaces the relays first, then applies the rest of the plan.
Result<void> LiveUpdater::apply(const Starter::Turn& turn, const Update& update, HotDiff plan,
                                BuiltPieces built) {
  Run& run = update.Of;
  if (!run.Process->IsRunning()) return FailAs(NeedsRestart, "it has ended");
  const RelayChanges relays = plan.ChangedRelays;
  sources_.Live.TakeOver(run);
  const auto staged = sources_.Relays.Stage(*run.Api, update.Running, update.Next, relays);
  if (!relays.empty()) {
    auto rest = ComputeHotDiff(withRelaysOf(staged->Effective, update.Running), staged->Effective);
    if (!rest || !rest->ChangedRelays.empty() || !keepPieces(built, plan, *rest)) {
      const Result<void> unplanned =
          Fail("independent Xray changes could not be planned after TUIC reconciliation");
      return join({staged->Failures, staged->Rollback(*run.Api), unplanned});
    }
    plan = *std::move(rest);
  }
  const PlannedInbounds inbounds(update, staged->Effective, sources_.Live);
  const HotDiffHooks hooks{.Routed = [&] { turn->Reapply(*run.Api, run.Router, staged->Effective); },
                           .RemoveInbound = std::bind_front(&PlannedInbounds::Remove, &inbounds),
                           .AddInbound = std::bind_front(&PlannedInbounds::Add, &inbounds)};
  for (const UserOp& user : plan.AddedUsers) run.Served->Expect(user.Tag, user.Email);
  const bool applied = ApplyHotDiff(*run.Api, run.Router, plan, built, hooks);
  {
    const LockGuard noted(sources_.Live.Turn);  // a concurrent live change must have made its note
    run.Notes.Doubt(update.Changes);
  }
  if (!applied) {
    run.Notes.LoseTrack();
    TRY(join({staged->Failures, staged->Rollback(*run.Api)}));
    return FailAs(NeedsRestart, "a live change has failed");
  }
  follow(*run.Served, plan, relays, staged->Effective);
  record(run, staged->Effective);
  return staged->Failures;
}

// Relays ----------------------------------------------------------------------------------------------------

Result<void> LiveUpdater::keepRelays(const Update& update) {
  Run& run = update.Of;
  Result<void> kept = sources_.Relays.Prepare(update.Next, {});
  const Starter::Turn turn = sources_.Starter.Lock();
  if (run.Api && !sources_.Starter.IsStopped()) {
    if (kept) kept = sources_.Relays.Repair(update.Next, *run.Api);
    if (!kept) sources_.Owed.Add(Debt::Comparison, "a relay that doesn't respond", Owed::Soon);
    TRY(std::move(kept));
  }
  // Live changes may have left nothing to do, but they must still enter the recorded configuration.
  if (!Equals(*run.Process->GetConfig(), update.Next)) record(run, update.Next);
  return {};
}

// No live change concerns a relay, so the notes on them stay as they are.
Result<void> LiveUpdater::ApplyRelays(const Planning&, const Update& update) {
  Run& run = update.Of;
  const Config recorded = *run.Process->GetConfig();
  // The policy and the rules for a relay's clients must be there before them.
  if (update.Next.Policy != recorded.Policy || update.Next.RouterConfig != recorded.RouterConfig) {
    const auto isNew = [&](const InboundConfig& inbound) {
      return inbound.IsRelay && !FindInbound(recorded, inbound.Tag);
    };
    if (std::ranges::any_of(update.Next.InboundConfigs, isNew))
      sources_.Owed.Add(Debt::Comparison, "the rules for a new relay", std::chrono::seconds(0));
    return {};
  }
  const Config next = withRelaysOf(update.Next, recorded);
  const Result<HotDiff> plan = ComputeHotDiff(recorded, next);
  if (!plan || plan->ChangedRelays.empty() || !plan->ChangesUsersOnly()) return {};
  if (sources_.Relays.RequiresOrdinaryRemoval(update.Running, plan->ChangedRelays)) return {};
  TRY(sources_.Relays.Prepare(next, plan->ChangedRelays));

  const Starter::Turn turn = sources_.Starter.Lock();
  if (!run.Process->IsRunning() || sources_.Starter.IsStopped()) return {};
  sources_.Live.TakeOver(run);
  const auto staged = sources_.Relays.Stage(*run.Api, recorded, next, plan->ChangedRelays);
  follow(*run.Served, {}, plan->ChangedRelays, staged->Effective);
  record(run, staged->Effective);
  return staged->Failures;
}

}  // namespace core
