#include "core/service.h"

#include "base/errand.h"
#include "base/logger.h"
#include "base/text.h"
#include "core/assembly/outbounds.h"
#include "core/config/bind_conflicts.h"
#include "core/program/executable.h"
#include "core/program/log_section.h"
#include "core/trial/start.h"
#include "net/listen_trial.h"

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

constexpr auto waitForComparison = 25s;  // so that all is done within half a minute
constexpr auto answerTime = 4s;
constexpr auto patienceOfCallers = 1s;
constexpr int mostMissedAnswers = 3;

// Whoever opens the metrics to others counts on their port.
constexpr std::string_view localMetrics = "127.0.0.1:";

// Returns 0 if others than this panel may read the metrics, or there are none.
std::int64_t localMetricsPort(const Config& config) {
  const json::value metrics = ParseJson(config.Metrics.Text).value_or(nullptr);
  const std::string_view listen = FindText(metrics, "listen");
  if (!listen.starts_with(localMetrics)) return 0;
  return ParseInteger(listen.substr(localMetrics.size())).value_or(0);
}

void setLocalMetricsPort(Config& config, std::int64_t port) {
  json::value metrics = ParseJson(config.Metrics.Text).value();
  metrics.as_object()["listen"] = fmt::format("{}{}", localMetrics, port);
  config.Metrics = {CompactJson(metrics)};
}

class Raised {
 public:
  explicit Raised(std::atomic<bool>& flag) : flag_(flag) { flag_ = true; }
  ~Raised() { flag_ = false; }
  Raised(const Raised&) = delete;

 private:
  std::atomic<bool>& flag_;
};

}  // namespace

XrayService::XrayService(const Environment& environment, Loader& loader, ServerRelays& relays, Hooks hooks)
    : environment_(environment),
      loader_(loader),
      relays_(relays),
      hooks_(std::move(hooks)),
      live_({.Latest = latest_,
             .Loader = loader_,
             .Counters = counters_,
             .Troubles = troubles_,
             .Owed = owed_,
             .EndsConnections = [this] {
               const Result<bool> wanted = hooks_.RestartXrayOnClientDisable();
               if (!wanted) logger::Warning("get RestartXrayOnClientDisable failed: {}", wanted.error().Text);
               return wanted.value_or(false);
             }}) {}

XrayService::~XrayService() = default;

// What is owed --------------------------------------------------------------------------------------------

void XrayService::MayLack(const std::string& what, Haste haste) {
  // A core that is down may have waited for just this.
  const bool isUrgent = haste == Haste::AtOnce || DidXrayCrash();
  owed_.Add(Debt::Comparison, what, isUrgent ? 0s : waitForComparison);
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
  if (owed_.IsDue(Debt::Relays) && std::chrono::steady_clock::now() >= relaysRestUntil_.load())
    followRelays();
  if (troubles_.IsPortFreeAgain()) owed_.Add(Debt::Retry, "a port is free again", 0s);
  // The watchdog retries a core that is down.
  const bool isRetryDue = IsXrayRunning() && owed_.IsDue(Debt::Retry);
  if (!isRetryDue && !owed_.IsDue(Debt::Comparison) && !owed_.IsDue(Debt::Restart)) return;
  const std::string heldBack = GetHeldBackConfig();
  const Result<void> done = RestartXray(Force::No);
  if (!done && (heldBack.empty() || heldBack != GetHeldBackConfig()))
    logger::Error("reconcile xray failed: {}", done.error().Text);
}

void XrayService::CheckAnswer() {
  const auto run = latest_.Running();
  if (!run || !run->Api || live_.IsStarting || run->Api->Answers(answerTime)) {
    missedAnswers_ = 0;
    return;
  }
  if (++missedAnswers_ < mostMissedAnswers) return;
  owed_.Add(Debt::Restart, "it has stopped answering", 0s);
  if (const auto done = RestartXray(Force::No); !done)
    logger::Error("restart of a silent xray failed: {}", done.error().Text);
}

// Decisions -----------------------------------------------------------------------------------------------

Result<void> XrayService::RestartXray(Force force) {
  const std::lock_guard turn(planning_);
  TRY(Errand::Check());  // before a failure to read the configuration is taken for the core's
  logger::Debug("restart Xray, force: {}", force == Force::Yes);
  if (force == Force::Yes) {
    manuallyStopped_ = false;
    unstartable_.Set({});
  }
  if (manuallyStopped_) return {};
  std::string whyRestart = owed_.IsDue(Debt::Restart) ? owed_.Take(Debt::Restart) : "";
  if (force == Force::Yes) whyRestart = "it was asked for";
  if (const std::string lacks = owed_.Take(Debt::Comparison); !lacks.empty())
    logger::Debug("the core may lack: {}", lacks);
  std::ignore = owed_.Take(Debt::Retry);

  const Result<void> done = bringInStep(whyRestart);
  if (const auto run = latest_.Running()) rememberTemplate(*run->Process->GetConfig());
  if (const auto pause = troubles_.EndUpdate(done.has_value()); pause > 0s)
    owed_.Add(Debt::Retry, "something is held back or left out", pause);
  if (!done && !whyRestart.empty() && force == Force::No)
    owed_.Add(Debt::Restart, whyRestart, waitForComparison);
  return done;
}

Result<void> XrayService::bringInStep(const std::string& whyRestart) {
  const Raised planned(live_.IsBeingPlanned);
  const std::shared_ptr<Run> run = latest_.Get();
  const LiveChanges changes = run ? run->Notes.Read() : LiveChanges();
  Result<Config> stored = hooks_.GetXrayConfig();
  if (stored) placePorts(*stored);
  if (IsXrayRunning()) return reconcile(*run, changes, std::move(stored), whyRestart);

  const Result<void> started = stored ? startWhatCan(*stored) : tl::unexpected(stored.error());
  return !started && DidXrayCrash() ? startWithEarlier(stored, started.error()) : started;
}

// Brings a running core to the stored configuration, or as near to it as the core allows.
Result<void> XrayService::reconcile(Run& run, const LiveChanges& changes, Result<Config> stored,
                                    const std::string& whyRestart) {
  const auto recorded = run.Process->GetConfig();
  if (!stored) {
    // A core that was started from its file has no template, but only the clients matter here.
    if (const auto next = hooks_.GetConfigWith(recorded->Template.empty() ? "{}" : recorded->Template))
      followClients(run, changes, *next);
    troubles_.HoldBack(stored.error());
    return tl::unexpected(stored.error());
  }
  Config& next = *stored;
  Update update{run, changes, next, changes.Apply(*recorded, next)};
  RefusedInbounds leftOut = leaveOutNewcomers(update, next);
  if (!leftOut.empty()) update.Running = changes.Apply(*recorded, next);

  Result<void> done = applyOrRestart(update, whyRestart);
  if (done) return done;
  if (done.error().Is(Refused)) {
    followClients(run, changes, next);
    return troubles_.HoldBack(done.error());
  }
  if (!DidXrayCrash()) return done;
  done = startWithoutCulprits(next, done, std::move(leftOut));
  return !done && DidXrayCrash() ? startWithEarlier(stored, done.error()) : done;
}

Result<void> XrayService::applyOrRestart(const Update& update, const std::string& whyRestart) {
  if (const auto known = unstartable_.Get(); known && known->Template == update.Next.Template)
    return refuse({known->Reason});
  TRY(checkBinds(update));
  Way way = whyRestart.empty() ? TRY(choose(update)) : restartBecause(whyRestart);
  if (way.How == Way::By::LiveChanges) way = TRY(apply(update, std::move(way.Plan), std::move(way.Built)));
  if (way.How != Way::By::Restart) {
    update.Of.Notes.Settle(update.Changes);
    return {};
  }
  if (const auto runnable = CheckExecutable(environment_); !runnable) return refuse({runnable.error().Text});
  TRY(testConfig(update.Next));
  logger::Info("The core restarts: {}", way.Because);
  return replace(update.Next);
}

// The one place that decides what a running core needs.
Result<XrayService::Way> XrayService::choose(const Update& update) {
  Run& run = update.Of;
  if (run.Api && !run.Api->Answers(answerTime)) return restartBecause("it doesn't answer");

  Result<HotDiff> plan = ComputeHotDiff(update.Running, update.Next);
  if (!plan) return restartBecause(plan.error().Text);
  if (update.Changes.NeedsRestart(*plan, update.Next))
    return restartBecause("a live change has failed, and nobody knows how far it came");
  if (!plan->Empty()) return planChanges(update, *std::move(plan));

  TRY(keepRelays(run, update.Next));
  // Live changes may have left nothing to do, but they must still enter the recorded configuration.
  if (!Equals(*run.Process->GetConfig(), update.Next)) record(run, update.Next);
  return Way{.How = Way::By::Nothing};
}

// The core's own check binds nothing, and one inbound without its socket ends the whole core.
Result<void> XrayService::checkBinds(const Update& update) {
  const auto recorded = update.Of.Process->GetConfig();
  std::vector<std::string> reasons;
  for (const BindConflict& conflict : BindConflicts(update.Next, recorded.get()))
    reasons.push_back(conflict.Text());
  for (const InboundConfig& inbound : update.Next.InboundConfigs) {
    const InboundConfig* old = FindInbound(update.Running, inbound.Tag);
    const bool stays = old && old->Port == inbound.Port && old->Listen == inbound.Listen;
    if (stays || update.Changes.AddedInbound(inbound.Tag)) continue;
    const Result<void> bound = TryBind(inbound);
    if (bound) continue;
    troubles_.AwaitPort(inbound);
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

// The panel writes the logs, so one that can't be written holds nothing back.
Result<void> XrayService::test(const Config& next) {
  Config tried = next;
  tried.LogConfig.Text = WithoutLogFiles(next.LogConfig.Text);
  return loader_.TestConfig(TRY(WriteConfig(tried)));
}

// Tests a configuration first, so that a bad one never replaces a running core.
Result<void> XrayService::testConfig(const Config& next) {
  const Result<void> tested = test(next);
  return tested ? tested : refuse({tested.error().Text});
}

// Another program, or the core of another panel, may have the ports for the core's API and its metrics, and
// would get what is meant for this core.
void XrayService::placePorts(Config& next) {
  const auto moved = movedPorts_.Lock();
  const auto run = latest_.Running();
  const auto place = [](MovedPort& known, std::int64_t wanted, std::int64_t running, const char* whose) {
    if (running == (known.Wanted == wanted ? known.Taken : wanted)) return running;
    const bool isMoved = known.Taken == wanted;  // a repeated start already asks for the new port
    if (net::TryListen("127.0.0.1", wanted)) {
      if (!isMoved) known = {};
      return wanted;
    }
    const auto free = net::ReservedPort::Take();
    if (!free) return wanted;
    logger::Warning("port {} is taken by another program, so the core's {} gets port {}", wanted, whose,
                    free->Number());
    known = {.Wanted = isMoved ? known.Wanted : wanted, .Taken = free->Number()};
    return known.Taken;
  };

  const std::string hidden = CorePorts(next);
  const auto api = std::ranges::find(next.InboundConfigs, "api", &InboundConfig::Tag);
  if (api != next.InboundConfigs.end())
    api->Port = place(moved->Api, api->Port, run ? run->Process->GetAPIPort() : 0, "API");
  // No running core restarts for the metrics. Who chooses a taken port then is told.
  if (const std::int64_t wanted = localMetricsPort(next)) {
    const std::int64_t kept = moved->Metrics.Wanted == wanted ? moved->Metrics.Taken : wanted;
    const std::int64_t port = run ? kept : place(moved->Metrics, wanted, 0, "metrics page");
    if (port != wanted) setLocalMetricsPort(next, port);
  }
  HideMovedPorts(next, hidden);
}

Result<void> XrayService::keepRelays(Run& run, const Config& config) {
  Result<void> kept = relays_.Prepare(config, {});
  const auto turn = restart_.Lock();
  if (!run.Api || manuallyStopped_) return {};
  if (kept) kept = relays_.Repair(config, *run.Api);
  if (!kept) MayLack("a relay that doesn't respond");
  return kept;
}

Result<void> XrayService::replace(const Config& next) {
  const auto served = std::make_shared<Roster>(next, counters_);  // while the old core still serves
  const auto overrides = restart_.Lock();
  if (manuallyStopped_) return {};  // stopped while the configuration was built and checked
  const std::shared_ptr<Run> run = latest_.Running();
  if (run) relays_.Invalidate(*run->Process->GetConfig());
  relays_.Invalidate(next);
  // Wait for the old core to exit: it shares its ports with the new one, and would take some of the
  // connections.
  if (run)
    if (const auto stopped = stop(*run); !stopped && !run->Process->WaitForEnd(endTime))
      logger::Warning("stopping xray: {}", stopped.error().Text);
  overrides->Clear();
  TRY(start(next, served));
  std::ignore = owed_.Take(Debt::Restart);
  missedAnswers_ = 0;
  Result<void> published = relays_.Publish(next);
  if (!published) MayLack("a relay that doesn't respond");
  return published;
}

Result<void> XrayService::stop(const Run& run) {
  if (run.Api)
    if (const auto read = counters_.Read(*run.Api, lastReadTime); !read)
      logger::Debug("the last traffic of the core is not counted: {}", read.error().Text);
  return run.Process->Stop();
}

std::shared_ptr<Run> XrayService::begin(const Config& next, const std::shared_ptr<Roster>& served) {
  const auto crashed = [this](const Error& error, const Config& config) {
    relays_.Invalidate(config);  // dials wait; the next core isn't started before this returns
    if (!live_.IsStarting && hooks_.Crashed) hooks_.Crashed(error);
  };
  auto run = std::make_shared<Run>(std::make_shared<Process>(environment_, next, crashed), served);
  if (auto api = CoreApi::Connect(run->Process->GetAPIPort())) run->Api = *std::move(api);
  counters_.Restart();
  online_.Clear();
  const std::shared_ptr<Run> last = latest_.Get();
  if (last && last->Process->GetErr()) troubles_.AddFailure(last->Process->GetResult());
  latest_.Set(run);
  return run;
}

Result<void> XrayService::start(Config next, const std::shared_ptr<Roster>& served) {
  const Raised starting(live_.IsStarting);
  for (int attempt = 1;; ++attempt) {
    const std::shared_ptr<Run> run = begin(next, served);
    TRY(run->Process->Start());
    if (run->Api) AwaitAnswer(*run->Api, [&] { return run->Process->IsRunning(); });
    if (run->Process->IsRunning()) {
      troubles_.SetFailure("");
      return {};
    }

    const Error error = run->Process->GetErr().value_or(Error{"exit status 0", {}});
    if (error.Text == couldNotStart && attempt < startAttempts) {
      std::this_thread::sleep_for(pauseBetweenAttempts);
      placePorts(next);  // another panel may have been faster
      continue;
    }
    troubles_.SetFailure(run->Process->GetResult());
    if (error.Text != refusedConfig && hooks_.Crashed) hooks_.Crashed(error);
    return Fail("Xray process exited: {}", run->Process->GetResult());
  }
}

Result<void> XrayService::StopXray() {
  const auto turn = restart_.Lock();
  manuallyStopped_ = true;
  troubles_.SetFailure("");
  logger::Debug("Attempting to stop Xray...");
  const auto run = latest_.Running();
  if (!run) return FailAs(XrayNotRunning, "xray is not running");
  return stop(*run);
}

Health XrayService::GetHealth() const {
  // A start may begin or end between the questions.
  const bool serves = !live_.IsStarting && IsXrayRunning() && !live_.IsStarting;
  const std::string crash = GetXrayErr() && !manuallyStopped_ ? GetXrayResult() : "";
  Troubles::Known known = troubles_.Read();
  if (serves)
    return {.Serves = true, .HeldBack = std::move(known.HeldBack), .LeftOut = std::move(known.LeftOut)};
  return {.Failure = known.Failure.empty() ? crash : std::move(known.Failure)};
}

bool XrayService::IsXrayRunning() const { return latest_.Running() != nullptr; }
bool XrayService::DidXrayCrash() const { return !IsXrayRunning() && !manuallyStopped_; }

std::optional<Error> XrayService::GetXrayErr() const {
  const auto run = latest_.Get();
  auto error = run ? run->Process->GetErr() : std::nullopt;
  return error && error->Text != refusedConfig ? error : std::nullopt;
}

std::string XrayService::GetXrayResult() const {
  const auto run = latest_.Get();
  if (!run || run->Process->IsRunning()) return "";
  const std::string result = run->Process->GetResult();
  return result == refusedConfig ? "" : result;
}

std::string XrayService::GetHeldBackConfig() const { return GetHealth().HeldBack; }

std::string XrayService::GetXrayVersion() const {
  const auto run = latest_.Get();
  return run ? run->Process->GetXrayVersion() : "Unknown";
}

std::int64_t XrayService::GetXrayAPIPort() const {
  const auto run = latest_.Running();
  return run ? run->Process->GetAPIPort() : 0;
}

std::shared_ptr<Process> XrayService::CurrentProcess() const {
  const auto run = latest_.Get();
  return run ? run->Process : nullptr;
}

}  // namespace core
