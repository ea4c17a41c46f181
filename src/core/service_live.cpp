// How the core service changes the running core without a restart.
#include "base/logger.h"
#include "core/hot_apply.h"
#include "core/service.h"

namespace core {
namespace {

void persist(Process& process, Config config) {
  process.SetConfig(std::move(config));
  if (const auto written = process.PersistConfig(); !written)
    logger::Warning("hot apply: failed to update config.json: {}", written.error().Text);
}

// What runs once the relays were exchanged.
Config withRelaysOf(const Config& effective, const Config& running) {
  Config merged = running;
  std::erase_if(merged.InboundConfigs, [](const InboundConfig& inbound) { return inbound.TuicRelay; });
  for (const InboundConfig& inbound : effective.InboundConfigs)
    if (inbound.TuicRelay) merged.InboundConfigs.push_back(inbound);
  return merged;
}

Result<void> join(std::initializer_list<const Result<void>*> results) {
  std::vector<Error> errors;
  for (const Result<void>* result : results)
    if (!*result) errors.push_back(result->error());
  return Combine(std::move(errors));
}

}  // namespace

Result<XrayService::Outcome> XrayService::tryHotApply(Run& run, const Config& next) {
  const auto config = run.Process->GetConfig();
  const auto plan = ComputeHotDiff(*config, next);
  if (!plan) {
    logger::Debug("hot apply: config change is not API-applicable, falling back to restart");
    return Outcome::NeedsRestart;
  }
  if (run.Notes.NeedsRestart(*plan)) return Outcome::NeedsRestart;
  if (restartToDropClients(plan->DropsUsers() || run.Notes.DropsClients(next))) {
    logger::Info("hot apply: clients left the config, restarting to drop their live sessions");
    return Outcome::NeedsRestart;
  }
  if (plan->Empty()) {
    TRY(keepRelays(run, next));
    persist(*run.Process, next);
    return Outcome::Applied;
  }
  // Rules and inbounds go before their successors are refused, so that is found out first.
  const bool usersOnly = plan->RemovedInboundTags.empty() && plan->AddedInbounds.empty() &&
                         plan->RemovedOutboundTags.empty() && plan->AddedOutbounds.empty() &&
                         !plan->RoutingConfig;
  if (!usersOnly)
    if (const auto accepted = testConfig(next); !accepted) TRY(holdBack(accepted.error().Text));
  if (relays_.RequiresOrdinaryRemoval(*config, plan->TuicRelayChanges)) return Outcome::NeedsRestart;
  if (!run.Api) {
    if (plan->TuicRelayChanges.empty()) return Outcome::NeedsRestart;
    SetToNeedReconcile();
    return Fail("TUIC relay update requires the Xray HandlerService API");
  }
  const auto staged = relays_.Stage(*run.Api, *config, next, plan->TuicRelayChanges);
  Result<Outcome> applied = applyAround(*staged, run);
  if (!applied) SetToNeedReconcile();
  return applied;
}

Result<XrayService::Outcome> XrayService::applyAround(StagedTuicRelays& staged, Run& run) {
  const Config merged = withRelaysOf(staged.Effective, *run.Process->GetConfig());
  const auto plan = ComputeHotDiff(merged, staged.Effective);
  if (!plan || !plan->TuicRelayChanges.empty()) {
    const Result<void> unplanned =
        Fail("independent Xray changes could not be planned after TUIC reconciliation");
    const Result<void> undone = staged.Rollback(*run.Api);
    TRY(join({&staged.Failures, &undone, &unplanned}));
  }
  if (!ApplyHotDiff(*run.Api, loader_, *plan)) {
    const Result<void> undone = staged.Rollback(*run.Api);
    TRY(join({&staged.Failures, &undone}));
    return Outcome::PartlyApplied;
  }
  overrides_.Reapply(*run.Api, staged.Effective);
  run.Notes.Settle(*plan);
  persist(*run.Process, staged.Effective);
  TRY(staged.Failures);
  return Outcome::Applied;
}

template <class Work>
Result<void> XrayService::change(const Work& work) {
  // A configuration that is being put in force now may have been read before this change was stored.
  const bool overtaken = restarting_;
  const auto run = running();
  if (!run || !run->Api) return Fail("local xray is not running");
  const std::lock_guard turn(change_);
  Result<void> done = work(*run);
  if (!done && done.error().Is(Unavailable)) done = work(*run);
  if (!overtaken) return done;
  SetToNeedReconcile();
  const bool there = !done && (IsExistingTagErr(done.error()) || IsUserExistsErr(done.error()));
  return there ? Result<void>() : done;
}

Result<void> XrayService::AddInbound(const InboundConfig& inbound) {
  if (!running()) return Fail("local xray is not running");
  const auto built = loader_.Build({.Inbounds = {ToJson(inbound)}, .Outbounds = {}, .Routing = {}});
  return change([&](Run& run) {
    Result<void> added = built ? run.Api->AddInbound(built->Inbounds.front()) : tl::unexpected(built.error());
    if (added) run.Notes.Added(inbound.Tag, "");
    else run.Notes.Failed(inbound.Tag, "");
    return added;
  });
}

Result<void> XrayService::DelInbound(const std::string& tag) {
  return change([&](Run& run) {
    Result<void> removed = run.Api->DelInbound(tag);
    if (removed || IsMissingHandlerErr(removed.error())) run.Notes.Removed(tag, "");
    else run.Notes.Failed(tag, "");
    return removed;
  });
}

Result<void> XrayService::AddUser(const std::string& protocol, const std::string& tag,
                                  const json::object& user) {
  return change([&](Run& run) {
    const std::string email(FindText(user, "email"));
    Result<void> added = run.Api->AddUser(protocol, tag, user);
    if (added) run.Notes.Added(tag, email);
    else run.Notes.Failed(tag, email);
    return added;
  });
}

Result<void> XrayService::RemoveUser(const std::string& tag, const std::string& email) {
  return change([&](Run& run) {
    Result<void> removed = run.Api->RemoveUser(tag, email);
    if (removed || IsMissingHandlerErr(removed.error())) run.Notes.Removed(tag, email);
    else run.Notes.Failed(tag, email);
    return removed;
  });
}

}  // namespace core
