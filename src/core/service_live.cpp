// How the core service changes the running core without a restart.
#include "base/logger.h"
#include "core/config/bind_conflicts.h"
#include "core/live/apply.h"
#include "core/service.h"

namespace core {
namespace {

// The clients of a relay wait while it is replaced and all its accounts are tried. With tens of thousands
// that takes seconds, so changes that come one after the other are collected for this many times as long.
constexpr int pauseOfRelays = 5;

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

Roster::Handover newNames(const Roster& served, const HotDiff& plan, const Config& next) {
  Roster::Handover names;
  const auto add = [&](Roster::Handover more) {
    std::ranges::move(more.Emails, std::back_inserter(names.Emails));
    std::ranges::move(more.Tags, std::back_inserter(names.Tags));
    std::ranges::move(more.Holders, std::back_inserter(names.Holders));
  };
  for (const UserOp& user : plan.AddedUsers) add(served.BeforeUser(user.Protocol, user.User));
  for (const Handler& added : plan.AddedInbounds)
    if (const InboundConfig* inbound = FindInbound(next, added.Tag)) {
      const bool isReplaced = std::ranges::count(plan.RemovedInboundTags, added.Tag) > 0;
      add(served.BeforeInbound(*inbound, isReplaced ? added.Tag : ""));
    }
  return names;
}

void follow(Roster& served, const HotDiff& plan, const RelayChanges& relays, const Config& next) {
  for (const UserOp& user : plan.RemovedUsers) served.RemoveUser(user.Tag, user.Email);
  for (const UserOp& user : plan.AddedUsers) served.AddUser(user.Protocol, user.Tag, user.User);
  for (const std::string& tag : plan.RemovedInboundTags)
    if (!FindInbound(next, tag)) served.RemoveInbound(tag);
  for (const Handler& added : plan.AddedInbounds)
    if (const InboundConfig* inbound = FindInbound(next, added.Tag)) served.PutInbound(*inbound, added.Tag);
  for (const auto& [previous, relay] : relays) {
    const InboundConfig* now = relay ? FindInbound(next, relay->Tag) : nullptr;
    if (now) served.PutInbound(*now, previous ? previous->Tag : "");
    else if (previous && !FindInbound(next, previous->Tag)) served.RemoveInbound(previous->Tag);
  }
}

Result<void> join(std::initializer_list<Result<void>> results) {
  std::vector<Error> errors;
  for (const Result<void>& result : results)
    if (!result) errors.push_back(result.error());
  return Combine(std::move(errors));
}

}  // namespace

void XrayService::record(Run& run, Config config) {
  run.Process->SetConfig(std::move(config));
  if (const auto written = run.Process->PersistConfig(); !written)
    logger::Warning("hot apply: failed to update config.json: {}", written.error().Text);
}

Result<XrayService::Way> XrayService::planChanges(const Update& update, HotDiff plan) {
  if (relays_.RequiresOrdinaryRemoval(update.Running, plan.ChangedRelays))
    return restartBecause("a relay takes the place of an inbound");
  if (!update.Of.Api) {
    if (plan.ChangedRelays.empty()) return restartBecause("it has no API");
    MayLack("its relays");
    return Fail("TUIC relay update requires the Xray HandlerService API");
  }
  // Test first: the old inbounds are already gone by the time the core refuses their replacements.
  if (!plan.ChangesUsersOnly()) TRY(testConfig(update.Next));
  std::optional<BuiltPieces> built = BuildHotDiff(loader_, update.Of.Router, plan);
  if (!built) return restartBecause("the changes can't be sent to it");
  if (const auto prepared = relays_.Prepare(update.Next, plan.ChangedRelays); !prepared)
    return restartBecause("its relays can't be built: " + prepared.error().Text);
  return Way{.How = Way::By::LiveChanges, .Plan = std::move(plan), .Built = *std::move(built)};
}

// Replaces the relays first, then applies the rest of the plan.
Result<XrayService::Way> XrayService::apply(const Update& update, HotDiff plan, BuiltPieces built) {
  Result<Way> applied = applyOnce(update, std::move(plan), std::move(built));
  if (!applied) MayLack("changes that have failed");
  if (!applied || applied->How != Way::By::LiveChanges) return applied;
  logger::Info("Xray config changes applied through the core API, no restart needed");
  return applied;
}

Result<XrayService::Way> XrayService::applyOnce(const Update& update, HotDiff plan, BuiltPieces built) {
  const auto overrides = restart_.Lock();
  Run& run = update.Of;
  if (!run.Process->IsRunning()) return restartBecause("it has ended");
  const RelayChanges relays = plan.ChangedRelays;
  const auto staged = relays_.Stage(*run.Api, update.Running, update.Next, relays);
  if (!relays.empty()) {
    auto rest = ComputeHotDiff(withRelaysOf(staged->Effective, update.Running), staged->Effective);
    if (!rest || !rest->ChangedRelays.empty() || !keepPieces(built, plan, *rest)) {
      const Result<void> unplanned =
          Fail("independent Xray changes could not be planned after TUIC reconciliation");
      TRY(join({staged->Failures, staged->Rollback(*run.Api), unplanned}));
    }
    plan = *std::move(rest);
  }
  live_.HandOver(run, [&](const Roster& served) { return newNames(served, plan, staged->Effective); });
  const bool applied = ApplyHotDiff(*run.Api, run.Router, plan, built,
                                    [&] { overrides->Reapply(*run.Api, run.Router, staged->Effective); });
  {
    const std::lock_guard noted(live_.Turn);  // a concurrent live change must have made its note
    run.Notes.Doubt();
  }
  if (!applied) {
    run.Notes.LoseTrack();
    TRY(join({staged->Failures, staged->Rollback(*run.Api)}));
    return restartBecause("a live change has failed");
  }
  follow(*run.Served, plan, relays, staged->Effective);
  record(run, staged->Effective);
  TRY(staged->Failures);
  return Way{.How = Way::By::LiveChanges};
}

// Relays ----------------------------------------------------------------------------------------------------

void XrayService::followRelays() {
  const std::lock_guard turn(planning_);
  const auto now = [] { return std::chrono::steady_clock::now(); };
  const auto start = now();
  std::ignore = owed_.Take(Debt::Relays);  // first, as more may change while the configuration is built
  if (const auto followed = replaceRelays(); !followed)
    logger::Info("the relays of the running core are not replaced yet: {}", followed.error().Text);
  relaysRestUntil_ = now() + pauseOfRelays * (now() - start);
}

// No live change concerns a relay, so the notes on them stay as they are.
Result<void> XrayService::replaceRelays() {
  const std::shared_ptr<Run> run = latest_.Running();
  if (!run || !run->Api || manuallyStopped_) return {};
  const LiveChanges changes = run->Notes.Read();
  const Config stored = TRY(hooks_.GetXrayConfig());
  const Config recorded = *run->Process->GetConfig();
  // What holds for the clients of a relay must be there before them.
  if (stored.Policy != recorded.Policy || stored.RouterConfig != recorded.RouterConfig) return {};
  const Config next = withRelaysOf(stored, recorded);
  const Result<HotDiff> plan = ComputeHotDiff(recorded, next);
  if (!plan || plan->ChangedRelays.empty() || !plan->ChangesUsersOnly()) return {};
  if (relays_.RequiresOrdinaryRemoval(changes.Apply(recorded, stored), plan->ChangedRelays)) return {};
  TRY(relays_.Prepare(next, plan->ChangedRelays));

  const auto turn = restart_.Lock();
  if (!run->Process->IsRunning() || manuallyStopped_) return {};
  const auto staged = relays_.Stage(*run->Api, recorded, next, plan->ChangedRelays);
  follow(*run->Served, {}, plan->ChangedRelays, staged->Effective);
  record(*run, staged->Effective);
  return staged->Failures;
}

}  // namespace core
