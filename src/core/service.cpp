#include "core/service.h"

#include "base/logger.h"
#include "base/text.h"
#include "core/config/bind_conflicts.h"
#include "core/program/executable.h"
#include "core/trial/start.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr auto endTime = 10s;  // extra wait after Process::Stop has timed out
constexpr auto lastReadTime = 2s;
constexpr int startAttempts = 8;
constexpr auto pauseBetweenAttempts = 300ms;

// Worth a retry: the previous core may not have released a port yet.
constexpr std::string_view couldNotStart = "exit status 255";
constexpr std::string_view refusedConfig = "exit status 1";

// The configuration wouldn't start, and the running core was left alone.
constexpr ErrorKind Refused;

class Raised {
 public:
  explicit Raised(std::atomic<bool>& flag) : flag_(flag) { flag_ = true; }
  ~Raised() { flag_ = false; }
  Raised(const Raised&) = delete;

 private:
  std::atomic<bool>& flag_;
};

}  // namespace

XrayService::XrayService(const Environment& environment, Loader& loader, TuicRelays& relays, Hooks hooks)
    : environment_(environment), loader_(loader), relays_(relays), hooks_(std::move(hooks)) {}

XrayService::~XrayService() = default;

std::shared_ptr<XrayService::Run> XrayService::current() const {
  std::lock_guard lock(state_);
  return run_;
}

std::shared_ptr<XrayService::Run> XrayService::running() const {
  auto run = current();
  return run && run->Process->IsRunning() ? run : nullptr;
}

Result<std::shared_ptr<XrayService::Run>> XrayService::reachable() const {
  auto run = running();
  if (!run) return FailAs(XrayNotRunning, "xray is not running");
  if (!run->Api) return Fail("invalid Xray API port: {}", run->Process->GetAPIPort());
  return run;
}

Result<void> XrayService::RestartXray(Force force) {
  const std::lock_guard turn(planning_);
  logger::Debug("restart Xray, force: {}", force == Force::Yes);
  if (force == Force::Yes) {
    manuallyStopped_ = false;
    unstartable_.reset();
  }
  if (manuallyStopped_) return {};
  const Urge unforced = IsNeedRestartAndSetFalse() ? Urge::EvenIfUnchanged : Urge::IfNeeded;
  Result<void> done = bringInStep(force == Force::Yes ? Urge::Always : unforced);
  if (const auto run = running()) rememberTemplate(*run->Process->GetConfig());
  troubles_.EndUpdate(done.has_value());
  return done;
}

Result<void> XrayService::bringInStep(Urge urge) {
  const Raised restarting(restarting_);
  const std::shared_ptr<Run> run = current();
  if (run) run->Silent = false;
  const LiveChanges changes = run ? run->Notes.Read() : LiveChanges();
  Result<Config> stored = hooks_.GetXrayConfig();
  if (IsXrayRunning()) return reconcile(*run, changes, std::move(stored), urge);

  const Result<void> started = stored ? startWhatCan(*stored) : tl::unexpected(stored.error());
  return !started && DidXrayCrash() ? startWithEarlier(stored, started.error()) : started;
}

// Brings a running core to the stored configuration, or as near to it as the core allows.
Result<void> XrayService::reconcile(Run& run, const LiveChanges& changes, Result<Config> stored, Urge urge) {
  const auto recorded = run.Process->GetConfig();
  if (!stored) {
    // A core that was started from its file has no template, but only the clients matter here.
    if (const auto next = hooks_.GetConfigWith(recorded->Template.empty() ? "{}" : recorded->Template))
      followClients(run, changes, *next);
    troubles_.HoldBack(stored.error());
    return tl::unexpected(stored.error());
  }
  Config& next = *stored;
  Update update{run, changes, next, changes.Compare(*recorded, next)};
  RefusedInbounds leftOut = leaveOutNewcomers(update, next);
  if (!leftOut.empty()) update.Drift = changes.Compare(*recorded, next);

  Result<void> done = applyOrRestart(update, urge);
  if (done) return done;
  if (done.error().Is(Refused) || done.error().Is(ConfigNotWritten)) {
    followClients(run, changes, next);
    return troubles_.HoldBack(done.error());
  }
  if (!DidXrayCrash()) return done;
  done = startWithoutCulprits(next, done, std::move(leftOut));
  return !done && DidXrayCrash() ? startWithEarlier(stored, done.error()) : done;
}

Result<void> XrayService::applyOrRestart(const Update& update, Urge urge) {
  if (unstartable_ && unstartable_->Template == update.Next.Template) return refuse({unstartable_->Reason});
  TRY(checkBinds(update));
  if (urge != Urge::Always && TRY(keepInStep(update, urge)) == Outcome::InStep) {
    update.Of.Notes.Settle(update.Changes);
    return {};
  }
  TRY(testConfig(update.Next));
  return replace(update.Next);
}

Result<XrayService::Outcome> XrayService::keepInStep(const Update& update, Urge urge) {
  // Live changes may have left nothing to do, but they must still enter the recorded configuration.
  if (!Equals(update.Drift.Running, update.Next) || !Equals(*update.Of.Process->GetConfig(), update.Next)) {
    const Outcome outcome = TRY(tryHotApply(update));
    if (outcome == Outcome::InStep)
      logger::Info("Xray config changes applied through the core API, no restart needed");
    return outcome;
  }
  if (urge == Urge::EvenIfUnchanged || update.Changes.NeedsRestart({}, update.Next) ||
      restartToDropClients(update, {}))
    return Outcome::NeedsRestart;
  logger::Debug("It does not need to restart Xray");
  TRY(keepRelays(update.Of, update.Next));
  return Outcome::InStep;
}

// The core's own check binds nothing, and one inbound without its socket ends the whole core.
Result<void> XrayService::checkBinds(const Update& update) {
  const auto recorded = update.Of.Process->GetConfig();
  std::vector<std::string> reasons;
  for (const BindConflict& conflict : BindConflicts(update.Next, recorded.get()))
    reasons.push_back(conflict.Text());
  for (const InboundConfig& inbound : update.Next.InboundConfigs) {
    const InboundConfig* old = FindInbound(update.Drift.Running, inbound.Tag);
    const bool stays = old && old->Port == inbound.Port && old->Listen == inbound.Listen;
    if (stays || update.Changes.AddedInbound(inbound.Tag)) continue;
    if (const Result<void> bound = TryBind(inbound); !bound)
      reasons.push_back(fmt::format("inbound {} {}", Quoted(inbound.Tag), bound.error().Text));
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

Result<void> XrayService::test(const Config& next) { return loader_.TestConfig(TRY(WriteConfig(next))); }

// Tests a configuration first, so that a bad one never replaces a running core.
Result<void> XrayService::testConfig(const Config& next) {
  const Result<void> tested = test(next);
  return tested ? tested : refuse({tested.error().Text});
}

bool XrayService::closesConnections() const {
  const Result<bool> wanted = hooks_.RestartXrayOnClientDisable();
  if (!wanted) logger::Warning("get RestartXrayOnClientDisable failed: {}", wanted.error().Text);
  return wanted.value_or(false);
}

void XrayService::CutConnections() {
  if (closesConnections()) SetToNeedReconcile();
}

void XrayService::FreeEmails(const std::vector<std::string>& emails) {
  if (const auto run = running())
    for (const std::string& email : emails) run->Notes.Note({"", email}, {Presence::Removed});
}

// A restart cuts everybody off, so it is only made for clients that have connected since the core started. If
// the core counts nobody, its template may have told it not to.
bool XrayService::restartToDropClients(const Update& update, const HotDiff& plan) const {
  std::vector<std::string> dropped = plan.DroppedUsers();
  std::ranges::copy(update.Drift.Dropped, std::back_inserter(dropped));
  if (dropped.empty() || !closesConnections()) return false;
  const auto counters = update.Of.Api ? update.Of.Api->QueryStats(lastReadTime) : Fail("no API");
  if (!counters) return true;
  const auto counted = CountedClients(*counters);
  return counted.empty() ||
         std::ranges::any_of(dropped, [&](const std::string& email) { return counted.contains(email); });
}

Result<void> XrayService::keepRelays(Run& run, const Config& config) {
  Result<void> kept = relays_.Prepare(config, {});
  const std::lock_guard turn(restart_);
  if (!run.Api || manuallyStopped_) return {};
  if (kept) kept = relays_.Repair(config, *run.Api);
  if (!kept) SetToNeedReconcile();
  return kept;
}

Result<void> XrayService::replace(const Config& next) {
  const std::lock_guard turn(restart_);
  if (manuallyStopped_) return {};  // stopped while the configuration was built and checked
  const std::shared_ptr<Run> run = running();
  if (run) TRY(WriteConfigFile(GetConfigPath(environment_), next));  // while a failure still costs nothing
  if (run) relays_.Invalidate(*run->Process->GetConfig());
  relays_.Invalidate(next);
  // Wait for the old core to exit: it shares its ports with the new one, and would take some of the
  // connections.
  if (run)
    if (const auto stopped = stop(*run); !stopped && !run->Process->WaitForEnd(endTime))
      logger::Warning("stopping xray: {}", stopped.error().Text);
  TRY(start(next));
  Result<void> published = relays_.Publish(next);
  if (!published) SetToNeedReconcile();
  return published;
}

Result<void> XrayService::stop(const Run& run) {
  if (run.Api)
    if (const auto read = readCounters(*run.Api, lastReadTime); !read)
      logger::Debug("the last traffic of the core is not counted: {}", read.error().Text);
  return run.Process->Stop();
}

std::shared_ptr<XrayService::Run> XrayService::begin(const Config& next) {
  const auto crashed = [this](const Error& error, const Config& config) {
    relays_.Invalidate(config);  // dials wait; the next core isn't started before this returns
    if (!starting_ && hooks_.Crashed) hooks_.Crashed(error);
  };
  auto run = std::make_shared<Run>(std::make_shared<Process>(environment_, next, crashed));
  if (auto api = CoreApi::Connect(run->Process->GetAPIPort())) run->Api = *std::move(api);
  {
    std::lock_guard lock(read_);
    counters_.Restart();
  }
  online_.Clear();
  overrides_.Clear();
  const std::shared_ptr<Run> last = current();  // its destructor may block, so it must run after the unlock
  const bool hasCrashed = last && last->Process->GetErr();
  const std::string crash = hasCrashed ? last->Process->GetResult() : "";
  troubles_.AddFailure(crash);
  std::lock_guard lock(state_);
  run_ = run;
  return run;
}

Result<void> XrayService::start(const Config& next) {
  const Raised starting(starting_);
  for (int attempt = 1;; ++attempt) {
    const std::shared_ptr<Run> run = begin(next);
    TRY(run->Process->Start());
    if (run->Api) AwaitAnswer(*run->Api, [&] { return run->Process->IsRunning(); });
    if (run->Process->IsRunning()) {
      troubles_.SetFailure("");
      return {};
    }

    const Error error = run->Process->GetErr().value_or(Error{"exit status 0", {}});
    if (error.Text == couldNotStart && attempt < startAttempts) {
      std::this_thread::sleep_for(pauseBetweenAttempts);
      continue;
    }
    troubles_.SetFailure(run->Process->GetResult());
    if (error.Text != refusedConfig && hooks_.Crashed) hooks_.Crashed(error);
    return Fail("Xray process exited: {}", run->Process->GetResult());
  }
}

Result<void> XrayService::StopXray() {
  const std::lock_guard turn(restart_);
  manuallyStopped_ = true;
  troubles_.SetFailure("");
  logger::Debug("Attempting to stop Xray...");
  const auto run = running();
  if (!run) return FailAs(XrayNotRunning, "xray is not running");
  return stop(*run);
}

void XrayService::ApplyPendingRestart() {
  const bool reconcile = reconcilePending_.exchange(false);
  const bool restart = restartPending_.exchange(false);
  // The watchdog retries a core that is down.
  if (!reconcile && !restart && !(IsXrayRunning() && troubles_.IsRetryDue())) return;
  const std::string heldBack = GetHeldBackConfig();
  const Result<void> done = RestartXray(Force::No);
  if (!done && (heldBack.empty() || heldBack != GetHeldBackConfig()))
    logger::Error("reconcile xray failed: {}", done.error().Text);
}

Health XrayService::GetHealth() const {
  // A start may begin or end between the questions.
  const bool serves = !starting_ && IsXrayRunning() && !starting_;
  const std::string crash = GetXrayErr() && !manuallyStopped_ ? GetXrayResult() : "";
  Troubles::Known known = troubles_.Read();
  if (serves)
    return {.Serves = true, .HeldBack = std::move(known.HeldBack), .LeftOut = std::move(known.LeftOut)};
  return {.Failure = known.Failure.empty() ? crash : std::move(known.Failure)};
}

bool XrayService::IsXrayRunning() const { return running() != nullptr; }
bool XrayService::DidXrayCrash() const { return !IsXrayRunning() && !manuallyStopped_; }

std::optional<Error> XrayService::GetXrayErr() const {
  const auto run = current();
  auto error = run ? run->Process->GetErr() : std::nullopt;
  return error && error->Text != refusedConfig ? error : std::nullopt;
}

std::string XrayService::GetXrayResult() const {
  const auto run = current();
  if (!run || run->Process->IsRunning()) return "";
  const std::string result = run->Process->GetResult();
  return result == refusedConfig ? "" : result;
}

std::string XrayService::GetHeldBackConfig() const { return GetHealth().HeldBack; }

std::string XrayService::GetXrayVersion() const {
  const auto run = current();
  return run ? run->Process->GetXrayVersion() : "Unknown";
}

std::int64_t XrayService::GetXrayAPIPort() const {
  const auto run = running();
  return run ? run->Process->GetAPIPort() : 0;
}

std::shared_ptr<Process> XrayService::CurrentProcess() const {
  const auto run = current();
  return run ? run->Process : nullptr;
}

}  // namespace core
