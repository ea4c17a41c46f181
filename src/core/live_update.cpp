#include "core/live_update.h"

#include "base/logging/logger.h"
#include "core/live/apply.h"
#include "core/live/http3_port.h"

namespace core {
namespace {

// Makes a plan's changes of inbounds, except where a live change was made since: that is at least as new as
// the plan, and the comparison that is owed after it sees to the rest. The inbound would otherwise be set up
// twice, and whoever has connected meanwhile would be cut off.
class PlannedInbounds {
 public:
  PlannedInbounds(const Update& update, LiveCore& live)
      : run_(update.Of), known_(update.Changes), next_(update.Next), live_(live) {}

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

void follow(Roster& served, const HotDiff& plan) {
  for (const UserOp& user : plan.RemovedUsers) served.RemoveUser(user.Tag, user.Email);
  for (const UserOp& user : plan.AddedUsers) served.AddUser(user.Protocol, user.Tag, user.User);
}

void record(Run& run, Config config) {
  run.Process->SetConfig(std::move(config));
  logger::WarnIfFailed(run.Process->PersistConfig(), "hot apply: failed to update config.json");
}

}  // namespace

Result<void> LiveUpdater::Apply(const Planning&, const Update& update, const HotDiff& plan) {
  if (plan.Empty()) {
    // Live changes may have left nothing to do, but they must still enter the recorded configuration.
    const Starter::Turn turn = sources_.Starter.Lock();
    if (!Equals(*update.Of.Process->GetConfig(), update.Next)) record(update.Of, update.Next);
    return {};
  }
  if (!update.Of.Api) return FailAs(NeedsRestart, "it has no API");
  for (const Handler& added : plan.AddedInbounds)
    TRY(CheckHttp3Port(*update.Of.Process, *FindInbound(update.Next, added.Tag)));
  const std::optional<BuiltPieces> built = BuildHotDiff(sources_.Loader, update.Of.Router, plan);
  if (!built) return FailAs(NeedsRestart, "the changes can't be sent to it");

  const Starter::Turn turn = sources_.Starter.Lock();
  Result<void> applied = apply(turn, update, plan, *built);
  if (applied) logger::Info("Xray config changes applied through the core API, no restart needed");
  return applied;
}

Result<void> LiveUpdater::apply(const Starter::Turn& turn, const Update& update, const HotDiff& plan,
                                const BuiltPieces& built) {
  Run& run = update.Of;
  if (!run.Process->IsRunning()) return FailAs(NeedsRestart, "it has ended");
  sources_.Live.TakeOver(run);
  const PlannedInbounds inbounds(update, sources_.Live);
  const HotDiffHooks hooks{.Routed = [&] { turn->Reapply(*run.Api, run.Router, update.Next); },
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
    return FailAs(NeedsRestart, "a live change has failed");
  }
  follow(*run.Served, plan);
  record(run, update.Next);
  return {};
}

}  // namespace core
