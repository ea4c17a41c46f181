#include "core/service.h"

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "core/config/bind_conflicts.h"
#include "core/geodata/missing_lists.h"
#include "core/live/still_served.h"
#include "core/program/executable.h"

namespace core {
namespace {

using namespace std::chrono_literals;

// The configuration wouldn't start, and the running core was left alone.
constexpr ErrorKind Refused;

constexpr auto answerTime = 4s;
constexpr auto patienceOfCallers = 1s;
constexpr int mostMissedAnswers = 3;

// What the running core lacks.
Config newcomers(const Update& update) {
  Config added{.Names = update.Next.Names};
  for (const InboundConfig& inbound : update.Next.InboundConfigs)
    if (!FindInbound(update.Running, inbound.Tag) && !update.Changes.AddedInbound(inbound.Tag))
      added.InboundConfigs.push_back(inbound);
  if (update.Running.Metrics.Text.empty()) added.Metrics = update.Next.Metrics;
  return added;
}

}  // namespace

// What is stored runs, or something is owed that is to bring it there (see Owed), or nobody wants a core.
// While something is held back or left out, a retry is owed. One thread at a time decides, as its Planning
// shows, and the core is stopped or changed as a whole only in a Starter::Turn. Live changes go on meanwhile;
// they are noted in the run, and a comparison is owed after each that met a decision.

XrayService::XrayService(const Environment& environment, Loader& loader, Hooks hooks)
    : environment_(environment),
      loader_(loader),
      hooks_(std::move(hooks)),
      lastServed_(environment),
      live_({.Latest = latest_,
             .Loader = loader_,
             .Counters = counters_,
             .Troubles = troubles_,
             .Owed = owed_,
             .LastServed = lastServed_,
             .EndsConnections =
                 [this] {
                   const Result<bool> wanted = hooks_.RestartXrayOnClientDisable();
                   logger::WarnIfFailed(wanted, "get RestartXrayOnClientDisable failed");
                   return wanted.value_or(false);
                 },
             .Tell = hooks_.Tell,
             .GetMemory = hooks_.GetMemory,
             .GetProcessorTimes = hooks_.GetProcessorTimes,
             .FindPeople = hooks_.FindPeople}),
      starter_({.Environment = environment_,
                .Loader = loader_,
                .Latest = latest_,
                .Counters = counters_,
                .Online = online_,
                .Troubles = troubles_,
                .Owed = owed_,
                .LastServed = lastServed_},
               {.GetConfigWith = hooks_.GetConfigWith,
                .IsOnItsWay = hooks_.IsOnItsWay,
                .Starting = hooks_.Starting,
                .Crashed = hooks_.Crashed}),
      updater_({.Loader = loader_, .Live = live_, .Starter = starter_, .Owed = owed_}) {}

// The core calls back when it ends, so it ends first.
XrayService::~XrayService() { latest_.Set(nullptr); }

// What is owed --------------------------------------------------------------------------------------------

void XrayService::MayLack(const std::string& what, Haste haste) {
  // A core that is down may have waited for just this.
  const bool isUrgent = haste == Haste::AtOnce || DidXrayCrash();
  owed_.Add(Debt::Comparison, what, isUrgent ? 0s : Owed::Soon);
}

Result<void> XrayService::CatchUp(const std::string& what) {
  const auto run = latest_.Running();
  if (run && (!run->Api || run->Api->Answers(patienceOfCallers))) return RestartXray(Force::No);
  MayLack(what, Haste::AtOnce);
  return {};
}

void XrayService::PayDebts(Pay pay) {
  if (pay == Pay::All) owed_.MakeAllDue();
  live_.EndLeavers(pay == Pay::All ? 0s : 1s);
  live_.EndFloods();
  if (troubles_.IsPortFreeAgain()) owed_.Add(Debt::Retry, "a port is free again", 0s);
  // The watchdog retries a core that is down.
  const bool isRetryDue = IsXrayRunning() && owed_.IsDue(Debt::Retry);
  if (!isRetryDue && !owed_.IsDue(Debt::Comparison) && !owed_.IsDue(Debt::Restart)) {
    if (pay == Pay::All) std::ignore = plans_.Lock();
    return;
  }
  const std::string heldBack = GetHeldBackConfig();
  const Result<void> done = RestartXray(Force::No);
  if (!done && (heldBack.empty() || heldBack != GetHeldBackConfig()))
    logger::Error("reconcile xray failed: {}", done.error().Text);
}

void XrayService::CheckAnswer() {
  const auto run = latest_.Running();
  if (!run || !run->Api || latest_.IsStarting) return;
  if (run->Api->Answers(answerTime)) {
    run->MissedAnswers = 0;
    return;
  }
  if (++run->MissedAnswers < mostMissedAnswers) return;
  owed_.Add(Debt::Restart, "it has stopped answering", 0s);
  if (const auto done = RestartXray(Force::No); !done)
    logger::Error("restart of a silent xray failed: {}", done.error().Text);
}

// Decisions -----------------------------------------------------------------------------------------------

Result<void> XrayService::RestartXray(Force force) {
  const Planning planning = plans_.Lock();
  TRY(Errand::Check());  // before a failure to read the configuration is taken for the core's
  logger::Debug("restart Xray, force: {}", force == Force::Yes);
  if (force == Force::Yes) {
    starter_.Allow();
    planning->Unstartable.reset();
  }
  if (starter_.IsStopped()) return {};
  std::string whyRestart = owed_.IsDue(Debt::Restart) ? owed_.Take(Debt::Restart) : "";
  if (force == Force::Yes) whyRestart = "it was asked for";
  if (const std::string lacks = owed_.Take(Debt::Comparison); !lacks.empty())
    logger::Debug("the core may lack: {}", lacks);
  std::ignore = owed_.Take(Debt::Retry);

  const Raised planned(live_.IsBeingPlanned);
  const Result<void> done = bringInStep(planning, whyRestart);
  const bool serves = done || lacksOnlyLists(done.error());
  if (const auto run = latest_.Running()) remember(planning, run->Process->GetConfig());
  if (const auto failed = std::exchange(planning->FailedStart, {})) tellOfFailedStart(*failed);
  if (const auto pause = troubles_.EndUpdate(done.has_value()); pause > 0s)
    owed_.Add(Debt::Retry, "something is held back or left out", pause);
  if (!serves && !whyRestart.empty() && force == Force::No) owed_.Add(Debt::Restart, whyRestart, Owed::Soon);
  return serves ? Result<void>() : done;
}

void XrayService::tellOfFailedStart(const Error& failure) {
  if (!hooks_.Crashed) return;
  std::vector<std::string> lines;
  if (IsXrayRunning())
    for (const RefusedPart& part : troubles_.Read().LeftOut)
      lines.push_back(fmt::format("it runs without {}: {}", Quoted(part.Tag), part.Reason));
  hooks_.Crashed(lines.empty() ? failure : Error{Join(lines, "\n"), {}});
}

Result<void> XrayService::bringInStep(const Planning& planning, const std::string& whyRestart) {
  const std::shared_ptr<Run> run = latest_.Get();
  const LiveChanges changes = run ? run->Notes.Read() : LiveChanges();
  Result<Config> stored = hooks_.GetXrayConfig();
  if (!stored) return serveUnread(planning, stored.error());
  const std::shared_ptr<Run> running = latest_.Running();
  planning->Ports.Place(*stored, running ? running->Process.get() : nullptr);
  // What is stored has the clients' emails, and everything below compares and sends their names in the core.
  if (running) *stored = running->InCore(*stored);
  const Result<void> whole = running ? judgeLists(*running, *stored) : Result<void>();
  if (!whole) *stored = WithEmptyLists(*std::move(stored), GeodataFolder(environment_));
  const Result<void> done = running ? reconcile(planning, *running, changes, *stored, whyRestart)
                                    : starter_.StartWhatCan(planning, *stored);
  if (!done && DidXrayCrash()) return starter_.StartWithEarlier(planning, &*stored, done.error());
  if (whole) return done;
  // What is held back also tells which file to download.
  if (done) return troubles_.HoldBack(whole.error());
  std::ignore = troubles_.HoldBack({whole.error().Text + "\n" + done.error().Text, {}});
  return done;
}

// Fails if `next` needs lists that are on their way and that the core runs without. A core that has them in
// memory, though their files are gone, must keep them.
Result<void> XrayService::judgeLists(const Run& run, const Config& next) const {
  const auto recorded = run.Process->GetConfig();
  if (recorded->Template == next.Template) return {};
  const Result<void> tested = TestWhole(loader_, next);
  if (tested || !hooks_.IsOnItsWay(tested.error().Text)) return {};
  return Equals(WithEmptyLists(*recorded, GeodataFolder(environment_)), *recorded) ? tested : Result<void>();
}

// Whether the core runs with all that is stored but for lists that are on their way.
bool XrayService::lacksOnlyLists(const Error& failure) const {
  const std::shared_ptr<Run> run = latest_.Running();
  return run && run->Process->GetConfig()->Template.empty() && hooks_.IsOnItsWay(failure.Text);
}

// What is stored can't be read as a whole. The clients may be readable all the same.
Result<void> XrayService::serveUnread(const Planning& planning, const Error& unread) {
  if (DidXrayCrash()) std::ignore = starter_.StartWithEarlier(planning, nullptr, unread);
  const std::shared_ptr<Run> run = latest_.Running();
  if (!run) return tl::unexpected(unread);
  const LiveChanges changes = run->Notes.Read();
  // A core that was started from its file has no template, but only the clients matter here.
  const std::string text = run->Process->GetConfig()->Template;
  if (const auto next = hooks_.GetConfigWith(text.empty() ? "{}" : text))
    followClients(planning, *run, changes, run->InCore(*next));
  return troubles_.HoldBack(unread);
}

// Brings a running core to the stored configuration, or as near to it as the core allows. Leaves out of
// `next` what can't start.
Result<void> XrayService::reconcile(const Planning& planning, Run& run, const LiveChanges& changes,
                                    Config& next, const std::string& whyRestart) {
  const auto recorded = run.Process->GetConfig();
  Update update{run, changes, next, changes.Apply(*recorded, next)};
  RefusedInbounds leftOut = starter_.LeaveOutNewcomers(newcomers(update), next);
  if (!leftOut.empty()) update.Running = changes.Apply(*recorded, next);

  const Result<void> done = applyOrRestart(planning, update, whyRestart);
  if (done) return done;
  if (done.error().Is(Refused)) {
    followClients(planning, run, changes, next);
    return troubles_.HoldBack(done.error());
  }
  return DidXrayCrash() ? starter_.StartWithoutCulprits(planning, next, done, std::move(leftOut)) : done;
}

Result<void> XrayService::applyOrRestart(const Planning& planning, const Update& update,
                                         const std::string& whyRestart) {
  if (const auto& known = planning->Unstartable; known && known->Template == update.Next.Template)
    return refuse({known->Reason});
  TRY(checkBinds(update));
  const Result<void> applied =
      whyRestart.empty() ? applyLive(planning, update) : FailAs(NeedsRestart, "{}", whyRestart);
  if (applied) update.Of.Notes.Settle(update.Changes);
  if (applied || !applied.error().Is(NeedsRestart)) return applied;
  if (const auto runnable = CheckExecutable(environment_); !runnable) return refuse({runnable.error().Text});
  TRY(testConfig(update.Next));
  logger::Info("The core restarts: {}", applied.error().Text);
  return starter_.Replace(planning, update.Next);
}

// The one place that decides what a running core needs. Fails with NeedsRestart if that is a restart.
Result<void> XrayService::applyLive(const Planning& planning, const Update& update) {
  if (update.Of.Api && !update.Of.Api->Answers(answerTime)) return FailAs(NeedsRestart, "it doesn't answer");
  const HotDiff plan = TRY(ComputeHotDiff(update.Running, update.Next));
  if (update.Changes.NeedsRestart(plan, update.Next))
    return FailAs(NeedsRestart, "a live change has failed, and nobody knows how far it came");
  // Test first: the old inbounds are already gone by the time the core refuses their replacements.
  if (!plan.ChangesUsersOnly()) TRY(testConfig(update.Next));
  return updater_.Apply(planning, update, plan);
}

// The core's own check binds nothing, and one inbound without its socket ends the whole core.
Result<void> XrayService::checkBinds(const Update& update) {
  const auto recorded = update.Of.Process->GetConfig();
  const InboundTags& tags = update.Of.Names->Tags();
  std::vector<std::string> reasons;
  for (BindConflict& conflict : BindConflicts(update.Next, recorded.get())) {
    conflict.TagA = tags.TodayOf(conflict.TagA);
    conflict.TagB = tags.TodayOf(conflict.TagB);
    reasons.push_back(conflict.Text());
  }
  for (const InboundConfig& inbound : update.Next.InboundConfigs) {
    const InboundConfig* old = FindInbound(update.Running, inbound.Tag);
    const bool stays = old && old->Port == inbound.Port && old->Listen == inbound.Listen;
    if (stays || (!old && update.Changes.AddedInbound(inbound.Tag))) continue;
    const Result<void> bound = TryBind(inbound);
    if (bound) continue;
    troubles_.AwaitPort(inbound);
    reasons.push_back(fmt::format("inbound {} {}", Quoted(tags.TodayOf(inbound.Tag)), bound.error().Text));
  }
  if (const Result<void> bound = TryBindMetrics(update.Next, *recorded); !bound)
    reasons.push_back("metrics: " + bound.error().Text);
  if (const Result<void> bound = TryBindApi(update.Next); !bound)
    reasons.push_back("api: " + bound.error().Text);
  return reasons.empty() ? Result<void>() : refuse(reasons);
}

// A retry that ends like the try before it logs nothing.
tl::unexpected<Error> XrayService::refuse(const std::vector<std::string>& reasons) const {
  if (!GetHeldBackConfig().ends_with(reasons.front()))
    for (const std::string& reason : reasons) logger::Error("xray config refused: {}", reason);
  return FailAs(Refused, "{}", reasons.front());
}

// Tests a configuration first, so that a bad one never replaces a running core.
Result<void> XrayService::testConfig(const Config& next) const {
  const Result<void> tested = TestWhole(loader_, next);
  return tested ? tested : refuse({tested.error().Text});
}

// Keeps what runs for a later start. A configuration that was made of what the core served last has no
// template, and may lack what couldn't start.
void XrayService::remember(const Planning& planning, const std::shared_ptr<const Config>& running) {
  if (running->Template.empty() || std::exchange(planning->Remembered, running) == running) return;
  logger::WarnIfFailed(lastServed_.Keep(*running), "Failed to keep what xray serves");
  const std::string path = GetLastTemplatePath(environment_);
  if (ReadFile(path).value_or("") == running->Template) return;
  logger::WarnIfFailed(WriteFile(path, running->Template, 0600),
                       "Failed to keep a copy of the xray template");
}

// Lets the running core serve those clients who are stored now, while their configuration is held back. It is
// restarted for this only if it can't be done live, and if everybody else is sure to be served again.
void XrayService::followClients(const Planning& planning, Run& run, const LiveChanges& changes,
                                const Config& next) {
  const auto recorded = run.Process->GetConfig();
  const Config served = StillServed(changes.Apply(*recorded, next), next);
  const Update update{run, changes, served, changes.Apply(*recorded, served)};
  const Result<HotDiff> plan = ComputeHotDiff(update.Running, served);
  if (plan && plan->Empty()) return;
  Result<void> done = plan ? updater_.Apply(planning, update, *plan) : tl::unexpected(plan.error());
  if (!done && done.error().Is(NeedsRestart) && TestWhole(loader_, served))
    done = starter_.Replace(planning, served);
  logger::WarnIfFailed(done, "the running core doesn't follow its clients");
}

// State -----------------------------------------------------------------------------------------------------

Result<void> XrayService::StopXray() { return starter_.Stop(); }

Result<void> XrayService::OverrideBalancer(const std::string& tag, const std::string& target) {
  const Starter::Turn overrides = starter_.Lock();
  const auto run = TRY(latest_.Reachable());
  return overrides->Set(*run->Api, run->Router, *run->Process->GetConfig(), tag, target);
}

Result<void> XrayService::ReadCounters() {
  const auto run = latest_.Reachable();
  if (!run) {
    logger::Debug("Attempted to fetch Xray traffic, but Xray is not running: {}", run.error().Text);
    return tl::unexpected(run.error());
  }
  const Result<void> read = counters_.Read(*(*run)->Api, *(*run)->Names, 10s);
  if (!read) logger::Debug("Failed to fetch Xray traffic: {}", read.error().Text);
  return read;
}

Result<CoreTraffic> XrayService::GetXrayTraffic() {
  TRY(ReadCounters());
  return counters_.News();
}

Health XrayService::GetHealth() const {
  // A start may begin or end between the questions.
  const bool serves = !latest_.IsStarting && IsXrayRunning() && !latest_.IsStarting;
  const std::string crash = GetXrayErr() && !starter_.IsStopped() ? GetXrayResult() : "";
  Troubles::Known known = troubles_.Read();
  if (serves) {
    const auto config = CurrentProcess()->GetConfig();
    RefusedOutbounds outbounds = config->LeftOutOutbounds;
    std::ranges::copy(config->MissingOutbounds, std::back_inserter(outbounds));
    return {.Serves = true,
            .HeldBack = std::move(known.HeldBack),
            .LeftOut = std::move(known.LeftOut),
            .LeftOutOutbounds = std::move(outbounds)};
  }
  return {.Failure = known.Failure.empty() ? crash : std::move(known.Failure)};
}

bool XrayService::IsXrayRunning() const { return latest_.Running() != nullptr; }
bool XrayService::DidXrayCrash() const { return starter_.IsDown(); }

std::optional<Error> XrayService::GetXrayErr() const {
  const auto run = latest_.Get();
  auto error = run ? run->Process->GetErr() : std::nullopt;
  return error && error->Text != RefusedConfig ? error : std::nullopt;
}

std::string XrayService::GetXrayResult() const {
  const auto run = latest_.Get();
  if (!run || run->Process->IsRunning()) return "";
  const std::string result = run->Process->GetResult();
  return result == RefusedConfig ? "" : result;
}

std::string XrayService::GetHeldBackConfig() const { return GetHealth().HeldBack; }

std::string XrayService::GetXrayVersion() const {
  const auto run = latest_.Get();
  return run ? run->Process->GetXrayVersion() : "Unknown";
}

std::shared_ptr<Process> XrayService::CurrentProcess() const {
  const auto run = latest_.Get();
  return run ? run->Process : nullptr;
}

}  // namespace core
