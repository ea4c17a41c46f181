#include "core/starter.h"

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "core/config/bind_conflicts.h"
#include "core/geodata/missing_lists.h"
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

// `all` receives them with their tags of today.
void leaveOut(Config& next, RefusedInbounds refused, RefusedInbounds& all) {
  Omit(next.InboundConfigs, refused);
  for (RefusedPart& inbound : refused) {
    if (next.Names) inbound.Tag = next.Names->Tags().TodayOf(inbound.Tag);
    all.push_back(std::move(inbound));
  }
}

// No client needs the metrics page, but the core ends if it doesn't get that port. Returns whether it was
// left out.
bool leaveOutMetrics(Config& next, RefusedInbounds& all) {
  Result<void> bound = TryBindMetrics(next, {});
  for (const BindConflict& conflict : RawBindConflicts(next))
    if (conflict.TagA == MetricsListener) bound = Fail("{}", conflict.Text());
  if (bound) return false;
  next.Metrics = {};
  all.push_back({"metrics", bound.error().Text});
  return true;
}

// Like FindUnstartableInbounds, but on other ports: on their own, apps would already connect, and be cut off
// when the trial ends. Where the panel may not listen itself, only the port itself tells whether the core
// may.
Result<RefusedInbounds> tryElsewhere(const Environment& environment, const Config& next,
                                     std::span<const InboundConfig> newcomers) {
  std::vector<InboundConfig> moved(newcomers.begin(), newcomers.end());
  std::vector<net::ReservedPort> ports;
  for (InboundConfig& inbound : moved) {
    if (inbound.Port <= 0 || !MayBind(inbound)) continue;
    ports.push_back(TRY(net::ReservedPort::Take()));
    inbound.Port = ports.back().Number();
  }
  return FindUnstartableInbounds(environment, next, moved);
}

}  // namespace

// The core runs, is stopped, or is down. Only Stop leads to "stopped", and only Allow out of it: whoever
// plans a start may learn only in `restart_` that the core was stopped meanwhile, and then starts nothing. A
// core is always stopped before its successor starts.

Result<void> Starter::Stop() {
  const Turn turn = Lock();
  isStopped_ = true;
  sources_.Troubles.SetFailure("");
  logger::Debug("Attempting to stop Xray...");
  const auto run = sources_.Latest.Running();
  if (!run) return FailAs(XrayNotRunning, "xray is not running");
  return stop(turn, *run);
}

Result<void> Starter::stop(const Turn&, const Run& run) {
  if (run.Api)
    if (const auto read = sources_.Counters.Read(*run.Api, *run.Names, lastReadTime); !read)
      logger::Debug("the last traffic of the core is not counted: {}", read.error().Text);
  return run.Process->Stop();
}

Result<void> Starter::Replace(const Planning& planning, const Config& config) {
  const Config next = NamedAnew(config);
  const auto served = std::make_shared<Roster>(next);  // while the old core still serves
  const Turn turn = Lock();
  if (isStopped_) return {};
  hooks_.Starting();
  const std::shared_ptr<Run> run = sources_.Latest.Running();
  // Wait for the old core to exit: it shares its ports with the new one, and would take some of the
  // connections.
  if (run)
    if (const auto stopped = stop(turn, *run); !stopped && !run->Process->WaitForEnd(endTime))
      logger::Warning("stopping xray: {}", stopped.error().Text);
  turn->Clear();
  TRY(start(turn, planning, next, served));
  std::ignore = sources_.Owed.Take(Debt::Restart);
  return {};
}

std::shared_ptr<Run> Starter::begin(const Turn&, const Config& next, const std::shared_ptr<Roster>& served) {
  const auto crashed = [this](const Error& error) {
    if (!sources_.Latest.IsStarting && hooks_.Crashed) hooks_.Crashed(error);
  };
  auto run = std::make_shared<Run>(std::make_shared<Process>(sources_.Environment, next, crashed), served);
  if (auto api = CoreApi::Connect(run->Process->GetAPIPort())) run->Api = *std::move(api);
  sources_.Counters.Restart();
  sources_.Online.Clear();
  const std::shared_ptr<Run> last = sources_.Latest.Get();
  if (last && last->Process->GetErr()) sources_.Troubles.AddFailure(last->Process->GetResult());
  sources_.Latest.Set(run);
  return run;
}

Result<void> Starter::start(const Turn& turn, const Planning& planning, Config next,
                            const std::shared_ptr<Roster>& served) {
  const Raised starting(sources_.Latest.IsStarting);
  for (int attempt = 1;; ++attempt) {
    const std::shared_ptr<Run> run = begin(turn, next, served);
    TRY(run->Process->Start());
    if (const auto connections = run->Process->GetConnections())
      connections->Watch([served](const Arrival& arrival) { return served->UnwelcomeAt(arrival); });
    if (run->Api) AwaitAnswer(*run->Api, [&] { return run->Process->IsRunning(); });
    if (run->Process->IsRunning()) {
      sources_.Troubles.SetFailure("");
      return {};
    }

    const Error error = run->Process->GetErr().value_or(Error{"exit status 0", {}});
    if (error.Text == couldNotStart && attempt < startAttempts) {
      std::this_thread::sleep_for(pauseBetweenAttempts);
      planning->Ports.Place(next, nullptr);  // another panel may have been faster
      continue;
    }
    sources_.Troubles.SetFailure(run->Process->GetResult());
    if (error.Text != RefusedConfig) planning->FailedStart = error;
    return Fail("Xray process exited: {}", run->Process->GetResult());
  }
}

// When a start fails ----------------------------------------------------------------------------------------

void Starter::leaveOutUnbindable(Config& next, RefusedInbounds& leftOut) const {
  RefusedInbounds unbindable = FindUnbindableInbounds(next.InboundConfigs);
  for (const RefusedPart& refused : unbindable)
    if (const InboundConfig* inbound = FindInbound(next, refused.Tag); !TryBind(*inbound))
      sources_.Troubles.AwaitPort(*inbound);
  leaveOut(next, std::move(unbindable), leftOut);
}

Result<void> Starter::StartWhatCan(const Planning& planning, Config next) {
  if (const auto conflicts = BindConflicts(next, nullptr); !conflicts.empty())
    logger::Warning("xray config may not start: {}", conflicts.front().Text());
  RefusedInbounds leftOut = next.LeftOutInbounds;
  leaveOutUnbindable(next, leftOut);
  leaveOutMetrics(next, leftOut);
  Result<void> started = Replace(planning, next);
  return StartWithoutCulprits(planning, std::move(next), std::move(started), std::move(leftOut));
}

// First asks the loader, which is cheap, and then tries real starts.
Result<void> Starter::StartWithoutCulprits(const Planning& planning, Config next, Result<void> started,
                                           RefusedInbounds leftOut) {
  const auto retryWithout = [&](RefusedInbounds refused) {
    if (refused.empty()) return;
    leaveOut(next, std::move(refused), leftOut);
    started = Replace(planning, next);
  };
  // No inbound is to blame for a list that is on its way.
  const auto isRefused = [&] { return !started && IsDown() && !hooks_.IsOnItsWay(started.error().Text); };
  if (isRefused() && leaveOutMetrics(next, leftOut)) started = Replace(planning, next);
  if (isRefused()) retryWithout(FindRefusedInbounds(sources_.Loader, next, next.InboundConfigs));
  if (isRefused())
    retryWithout(
        FindUnstartableInbounds(sources_.Environment, next, next.InboundConfigs).value_or(RefusedInbounds()));
  sources_.Troubles.SetLeftOut(std::move(leftOut));
  return started;
}

tl::unexpected<Error> Starter::StartWithEarlier(const Planning& planning, const Config* stored,
                                                const Error& failure) {
  sources_.Troubles.SetFailure(failure.Text);
  const bool isOnItsWay = hooks_.IsOnItsWay(failure.Text);
  Error why = failure;
  if (stored && isOnItsWay) {
    Config emptied = WithEmptyLists(*stored, GeodataFolder(sources_.Environment));
    const Result<void> started = StartWhatCan(planning, std::move(emptied));
    if (!started) why.Text += "\n" + started.error().Text;
  }
  const std::string lastTemplate = ReadFile(GetLastTemplatePath(sources_.Environment)).value_or("");
  if (IsDown() && !lastTemplate.empty() && (!stored || stored->Template != lastTemplate)) {
    Result<Config> other = hooks_.GetConfigWith(lastTemplate);
    const bool runs = other && StartWhatCan(planning, *std::move(other));
    if (runs && stored && !stored->Template.empty() && !isOnItsWay && TestWhole(sources_.Loader, *stored))
      planning->Unstartable = {stored->Template, failure.Text};
  }
  if (IsDown() && !stored)
    if (Result<Config> last = sources_.LastServed.Read())
      std::ignore = StartWhatCan(planning, *std::move(last));

  if (!IsDown()) return sources_.Troubles.HoldBack(why);
  sources_.Troubles.SetFailure(why.Text);
  return tl::unexpected(why);
}

// Newcomers -------------------------------------------------------------------------------------------------

// An inbound that doesn't run serves nobody, so leaving it out costs nothing and holds nothing else back.
RefusedInbounds Starter::LeaveOutNewcomers(const Config& newcomers, Config& next) const {
  Config left = newcomers;
  RefusedInbounds leftOut = next.LeftOutInbounds;
  leaveOutUnbindable(left, leftOut);
  leaveOut(left, FindRefusedInbounds(sources_.Loader, next, left.InboundConfigs), leftOut);
  leaveOut(left, findUnstartable(next, left.InboundConfigs), leftOut);
  std::erase_if(next.InboundConfigs, [&](const InboundConfig& inbound) {
    return FindInbound(newcomers, inbound.Tag) && !FindInbound(left, inbound.Tag);
  });
  if (!newcomers.Metrics.Text.empty()) leaveOutMetrics(next, leftOut);
  sources_.Troubles.SetLeftOut(leftOut);
  return leftOut;
}

// If no trial is possible, as on a full disk, those that were left out stay out.
RefusedInbounds Starter::findUnstartable(const Config& next, std::span<const InboundConfig> newcomers) const {
  if (auto refused = tryElsewhere(sources_.Environment, next, newcomers)) return *std::move(refused);
  const RefusedInbounds earlier = sources_.Troubles.Read().LeftOut;
  RefusedInbounds again;
  for (const InboundConfig& inbound : newcomers)
    for (const RefusedPart& known : earlier)
      if (known.InboundID == inbound.InboundID && (known.InboundID || known.Tag == inbound.Tag))
        again.push_back({inbound.Tag, known.Reason, inbound.InboundID});
  return again;
}

Result<void> TestWhole(Loader& loader, const Config& config) {
  Config tried = config.Names ? config.Names->Today(config) : config;  // for the words of a refusal
  tried.LogConfig.Text = WithoutLogFiles(config.LogConfig.Text);
  return loader.TestConfig(TRY(WriteConfig(tried)));
}

}  // namespace core
