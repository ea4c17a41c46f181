#include "core/service.h"

#include "base/logger.h"
#include "core/bind_conflicts.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr auto startTime = 5s;  // until the core's API answers
constexpr auto endTime = 10s;  // beyond the time that a stop takes at most
constexpr auto lastReadTime = 2s;
constexpr int startAttempts = 8;
constexpr auto pauseBetweenAttempts = 300ms;

// A port that the core's predecessor has not let go of yet, for example.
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

XrayService::XrayService(const Environment& environment, Loader& loader, TuicRelays& relays, Sources sources)
    : environment_(environment), loader_(loader), relays_(relays), sources_(std::move(sources)) {}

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
  const std::lock_guard turn(restart_);
  logger::Debug("restart Xray, force: {}", force == Force::Yes);
  if (force == Force::No && manuallyStopped_) return {};
  manuallyStopped_ = false;
  const Raised restarting(restarting_);
  const Config next = TRY(sources_.GetXrayConfig());

  const std::shared_ptr<Run> run = running();
  if (!run) {
    if (const auto conflicts = BindConflicts(next, nullptr); !conflicts.empty())
      logger::Warning("xray config may not start: {}", conflicts.front().Text());
    return start(next);
  }
  const auto config = run->Process->GetConfig();
  const bool equal = Equals(*config, next);
  if (force == Force::No && equal && isInStep(*run, next)) {
    logger::Debug("It does not need to restart Xray");
    return keepRelays(*run, next);
  }
  TRY(checkBinds(next, *config));
  auto outcome = Outcome::NeedsRestart;
  if (force == Force::No && !equal) outcome = TRY(tryHotApply(*run, next));
  if (outcome == Outcome::Applied) {
    logger::Info("Xray config changes applied through the core API, no restart needed");
    return {};
  }
  // What the core would refuse must not cost the one that runs.
  const Result<void> accepted = testConfig(next);
  if (accepted || outcome == Outcome::PartlyApplied) {
    relays_.Invalidate(*config);
    relays_.Invalidate(next);
    stop(*run);
  }
  if (accepted) return start(next);
  if (outcome == Outcome::PartlyApplied) TRY(start(*config));
  return holdBack(accepted.error().Text);
}

bool XrayService::isInStep(const Run& run, const Config& next) const {
  return !restartPending_ && !run.Notes.NeedsRestart({}) &&
         !restartToDropClients(run.Notes.DropsClients(next));
}

Result<void> XrayService::checkBinds(const Config& next, const Config& running) {
  const auto conflicts = BindConflicts(next, &running);
  for (const BindConflict& conflict : conflicts) logger::Error("xray config refused: {}", conflict.Text());
  return conflicts.empty() ? Result<void>() : holdBack(conflicts.front().Text());
}

Result<void> XrayService::testConfig(const Config& next) {
  Result<void> tested = loader_.TestConfig(TRY(WriteConfig(next)));
  if (!tested) logger::Error("xray config refused: {}", tested.error().Text);
  return tested;
}

// The core runs on as it is, and the status page says why.
Result<void> XrayService::holdBack(const std::string& reason) {
  std::lock_guard lock(state_);
  heldBack_ = "config refused: " + reason;
  return Fail("xray {}", heldBack_);
}

bool XrayService::restartToDropClients(bool dropsClients) const {
  if (!dropsClients) return false;
  const Result<bool> wanted = sources_.RestartXrayOnClientDisable();
  if (!wanted) logger::Warning("get RestartXrayOnClientDisable failed: {}", wanted.error().Text);
  return wanted.value_or(false);
}

Result<void> XrayService::keepRelays(Run& run, const Config& config) {
  if (!run.Api) return {};
  Result<void> repaired = relays_.Repair(config, *run.Api);
  if (!repaired) SetToNeedReconcile();
  return repaired;
}

void XrayService::stop(const Run& run) {
  if (run.Api)
    if (const auto read = readCounters(*run.Api, lastReadTime); !read)
      logger::Debug("the last traffic of the core is not counted: {}", read.error().Text);
  // Its successor shares the inbounds' ports, and one that lives on would take connections away.
  if (const auto stopped = run.Process->Stop(); !stopped && !run.Process->WaitForEnd(endTime))
    logger::Warning("stopping xray: {}", stopped.error().Text);
}

std::shared_ptr<XrayService::Run> XrayService::begin(const Config& next) {
  const auto crashed = [this](const Error& error) {
    if (!starting_ && sources_.Crashed) sources_.Crashed(error);
  };
  auto run = std::make_shared<Run>(std::make_shared<Process>(environment_, next, crashed));
  if (auto api = CoreApi::Connect(run->Process->GetAPIPort())) run->Api = *std::move(api);
  {
    std::lock_guard lock(read_);
    counters_.Restart();
  }
  online_.Clear();
  overrides_.Clear();
  std::lock_guard lock(state_);
  run_ = run;
  heldBack_.clear();
  return run;
}

Result<void> XrayService::start(const Config& next) {
  relays_.Invalidate(next);
  const Raised starting(starting_);
  for (int attempt = 1;; ++attempt) {
    const std::shared_ptr<Run> run = begin(next);
    TRY(run->Process->Start());
    const auto deadline = std::chrono::steady_clock::now() + startTime;
    while (run->Api && run->Process->IsRunning() && std::chrono::steady_clock::now() < deadline)
      if (run->Api->WaitUntilReady(50ms)) break;
    if (run->Process->IsRunning()) break;

    const Error error = run->Process->GetErr().value_or(Error{"exit status 0", {}});
    if (error.Text == couldNotStart && attempt < startAttempts) {
      std::this_thread::sleep_for(pauseBetweenAttempts);
      continue;
    }
    if (!error.Text.contains(refusedConfig) && sources_.Crashed) sources_.Crashed(error);
    return Fail("Xray process exited: {}", run->Process->GetResult());
  }
  Result<void> published = relays_.Publish(next);
  if (!published) SetToNeedReconcile();
  return published;
}

Result<void> XrayService::StopXray() {
  const std::lock_guard turn(restart_);
  manuallyStopped_ = true;
  logger::Debug("Attempting to stop Xray...");
  const auto run = running();
  if (!run) return FailAs(XrayNotRunning, "xray is not running");
  if (run->Api) (void)readCounters(*run->Api, lastReadTime);
  return run->Process->Stop();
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
