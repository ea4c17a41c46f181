#include "core/service.h"

#include "base/logger.h"
#include "core/config/bind_conflicts.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr auto startTime = 5s;  // timeout for the core's API to come up
constexpr auto endTime = 10s;  // extra wait after Process::Stop has timed out
constexpr auto lastReadTime = 2s;
constexpr int startAttempts = 8;
constexpr auto pauseBetweenAttempts = 300ms;

// Worth a retry: the previous core may not have released a port yet.
constexpr std::string_view couldNotStart = "exit status 255";
constexpr std::string_view refusedConfig = "exit status 1";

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
  if (force == Force::Yes) manuallyStopped_ = false;
  else if (manuallyStopped_) return {};
  const Raised restarting(restarting_);
  const std::shared_ptr<Run> run = current();
  if (run) run->Silent = false;
  const LiveChanges changes = run ? run->Notes.Read() : LiveChanges();
  const Config next = TRY(hooks_.GetXrayConfig());

  if (!IsXrayRunning()) {
    if (const auto conflicts = BindConflicts(next, nullptr); !conflicts.empty())
      logger::Warning("xray config may not start: {}", conflicts.front().Text());
    return replace(next);
  }
  const Update update{*run, changes, next, changes.Compare(*run->Process->GetConfig(), next)};
  TRY(checkBinds(update));
  if (force == Force::No && TRY(keepInStep(update)) == Outcome::InStep) {
    run->Notes.Settle(changes);
    const std::lock_guard lock(state_);
    heldBack_.clear();
    return {};
  }
  TRY(testConfig(next));
  return replace(next);
}

Result<XrayService::Outcome> XrayService::keepInStep(const Update& update) {
  // Live changes may have left nothing to do, but they must still enter the recorded configuration.
  if (!Equals(update.Drift.Running, update.Next) || !Equals(*update.Of.Process->GetConfig(), update.Next)) {
    const Outcome outcome = TRY(tryHotApply(update));
    if (outcome == Outcome::InStep)
      logger::Info("Xray config changes applied through the core API, no restart needed");
    return outcome;
  }
  if (restartPending_ || update.Changes.NeedsRestart({}, update.Next) ||
      restartToDropClients(update.Drift.DropsClients))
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
    if (const Result<void> bound = TryBind(inbound); !bound) reasons.push_back(bound.error().Text);
  }
  return reasons.empty() ? Result<void>() : holdBack(reasons);
}

// Tests a configuration first, so that a bad one never replaces a running core.
Result<void> XrayService::testConfig(const Config& next) {
  const Result<void> tested = loader_.TestConfig(TRY(WriteConfig(next)));
  return tested ? tested : holdBack({tested.error().Text});
}

// Leaves the core as it is, and records the reason for the status page.
Result<void> XrayService::holdBack(const std::vector<std::string>& reasons) {
  for (const std::string& reason : reasons) logger::Error("xray config refused: {}", reason);
  const std::lock_guard lock(state_);
  heldBack_ = "config refused: " + reasons.front();
  return Fail("xray {}", heldBack_);
}

bool XrayService::restartToDropClients(bool dropsClients) const {
  if (!dropsClients) return false;
  const Result<bool> wanted = hooks_.RestartXrayOnClientDisable();
  if (!wanted) logger::Warning("get RestartXrayOnClientDisable failed: {}", wanted.error().Text);
  return wanted.value_or(false);
}

Result<void> XrayService::keepRelays(Run& run, const Config& config) {
  const std::lock_guard turn(restart_);
  if (!run.Api || manuallyStopped_) return {};
  Result<void> repaired = relays_.Repair(config, *run.Api);
  if (!repaired) SetToNeedReconcile();
  return repaired;
}

Result<void> XrayService::replace(const Config& next) {
  const std::lock_guard turn(restart_);
  if (manuallyStopped_) return {};  // stopped while the configuration was built and checked
  const std::shared_ptr<Run> run = running();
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
  const auto crashed = [this](const Error& error) {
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
  std::lock_guard lock(state_);
  run_ = run;
  heldBack_.clear();
  return run;
}

Result<void> XrayService::start(const Config& next) {
  const Raised starting(starting_);
  for (int attempt = 1;; ++attempt) {
    const std::shared_ptr<Run> run = begin(next);
    TRY(run->Process->Start());
    const auto deadline = std::chrono::steady_clock::now() + startTime;
    while (run->Api && run->Process->IsRunning() && std::chrono::steady_clock::now() < deadline)
      if (run->Api->WaitUntilReady(50ms)) break;
    if (run->Process->IsRunning()) return {};

    const Error error = run->Process->GetErr().value_or(Error{"exit status 0", {}});
    if (error.Text == couldNotStart && attempt < startAttempts) {
      std::this_thread::sleep_for(pauseBetweenAttempts);
      continue;
    }
    if (!error.Text.contains(refusedConfig) && hooks_.Crashed) hooks_.Crashed(error);
    return Fail("Xray process exited: {}", run->Process->GetResult());
  }
}

Result<void> XrayService::StopXray() {
  const std::lock_guard turn(restart_);
  manuallyStopped_ = true;
  logger::Debug("Attempting to stop Xray...");
  const auto run = running();
  if (!run) return FailAs(XrayNotRunning, "xray is not running");
  return stop(*run);
}

void XrayService::ApplyPendingRestart() {
  const bool reconcile = reconcilePending_.exchange(false);
  const bool restart = restartPending_.exchange(false);
  if (!reconcile && !restart) return;
  const Result<void> done = RestartXray(Force::No);
  if (done) return;
  logger::Error("reconcile xray failed: {}", done.error().Text);
  if (reconcile) reconcilePending_ = true;
  if (restart) restartPending_ = true;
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

std::string XrayService::GetHeldBackConfig() const {
  std::lock_guard lock(state_);
  return heldBack_;
}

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
