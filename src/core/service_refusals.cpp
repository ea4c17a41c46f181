// How the core service keeps clients served, and disabled ones out, while the stored configuration is
// refused.
#include "base/files.h"
#include "base/logger.h"
#include "base/text.h"
#include "core/config/bind_conflicts.h"
#include "core/live/apply.h"
#include "core/program/executable.h"
#include "core/service.h"

namespace core {
namespace {

void leaveOut(Config& next, RefusedInbounds refused, RefusedInbounds& all) {
  Omit(next.InboundConfigs, refused);
  std::ranges::move(refused, std::back_inserter(all));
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

// Returns nullopt if the accounts of `next` don't fit the running inbound.
std::optional<InboundConfig> withClientsOf(const InboundConfig& next, InboundConfig running) {
  if (running.Protocol != next.Protocol) return std::nullopt;
  if (running.IsRelay && next.IsRelay) return next;  // it has little more than its accounts
  if (running.Settings == next.Settings) return running;
  json::object settings = ParseJsonObject(running.Settings.Text).value_or(json::object());
  json::object stored = ParseJsonObject(next.Settings.Text).value_or(json::object());
  if (FindText(settings, "method") != FindText(stored, "method")) return std::nullopt;
  const std::string_view clients = UsersKey(running);
  if (!settings.contains(clients) && !stored.contains(clients)) return running;
  settings[clients] = stored.contains(clients) ? std::move(stored[clients]) : json::array();
  running.Settings = {SortedJson(std::move(settings))};
  return running;
}

// Returns what runs, but only with the inbounds and clients that are still stored.
Config stillServed(const Config& running, const Config& next) {
  Config served = running;
  std::erase_if(served.InboundConfigs, [](const InboundConfig& inbound) { return inbound.Tag != "api"; });
  for (const InboundConfig& inbound : next.InboundConfigs) {
    const InboundConfig* old = inbound.Tag == "api" ? nullptr : FindInbound(running, inbound.Tag);
    if (auto kept = old ? withClientsOf(inbound, *old) : std::nullopt)
      served.InboundConfigs.push_back(*std::move(kept));
  }
  return served;
}

}  // namespace

// Inbounds that are left out ------------------------------------------------------------------------------

void XrayService::leaveOutUnbindable(Config& next, RefusedInbounds& leftOut) {
  RefusedInbounds unbindable = FindUnbindableInbounds(next.InboundConfigs);
  for (const RefusedInbound& refused : unbindable)
    if (const InboundConfig* inbound = FindInbound(next, refused.Tag); !TryBind(*inbound))
      troubles_.AwaitPort(*inbound);
  leaveOut(next, std::move(unbindable), leftOut);
}

// An inbound that doesn't run serves nobody, so leaving it out costs nothing and holds nothing else back.
RefusedInbounds XrayService::leaveOutNewcomers(const Update& update, Config& next) {
  Config newcomers;
  for (const InboundConfig& inbound : next.InboundConfigs)
    if (!FindInbound(update.Running, inbound.Tag) && !update.Changes.AddedInbound(inbound.Tag))
      newcomers.InboundConfigs.push_back(inbound);
  RefusedInbounds leftOut;
  leaveOutUnbindable(newcomers, leftOut);
  leaveOut(newcomers, FindRefusedInbounds(loader_, next, newcomers.InboundConfigs), leftOut);
  leaveOut(newcomers, findUnstartable(next, newcomers.InboundConfigs), leftOut);
  Omit(next.InboundConfigs, leftOut);
  if (update.Running.Metrics.Text.empty()) leaveOutMetrics(next, leftOut);
  troubles_.SetLeftOut(leftOut);
  return leftOut;
}

// If no trial is possible, as on a full disk, those that were left out stay out.
RefusedInbounds XrayService::findUnstartable(const Config& next,
                                             std::span<const InboundConfig> newcomers) const {
  if (auto refused = FindUnstartableInbounds(environment_, next, newcomers)) return *std::move(refused);
  RefusedInbounds earlier = GetHealth().LeftOut;
  std::erase_if(earlier, [&](const RefusedInbound& inbound) {
    return std::ranges::find(newcomers, inbound.Tag, &InboundConfig::Tag) == newcomers.end();
  });
  return earlier;
}

// Starting ------------------------------------------------------------------------------------------------

// `started` is the outcome of a start of `next`. After a failure, looks for the inbounds that caused it:
// first with the loader, which is cheap, and then with real starts.
Result<void> XrayService::startWithoutCulprits(Config next, Result<void> started, RefusedInbounds leftOut) {
  const auto retryWithout = [&](RefusedInbounds refused) {
    if (refused.empty()) return;
    leaveOut(next, std::move(refused), leftOut);
    started = replace(next);
  };
  const auto isRefused = [&] { return !started && DidXrayCrash(); };
  if (isRefused() && leaveOutMetrics(next, leftOut)) started = replace(next);
  if (isRefused()) retryWithout(FindRefusedInbounds(loader_, next, next.InboundConfigs));
  if (isRefused())
    retryWithout(
        FindUnstartableInbounds(environment_, next, next.InboundConfigs).value_or(RefusedInbounds()));
  troubles_.SetLeftOut(std::move(leftOut));
  return started;
}

Result<void> XrayService::startWhatCan(Config next) {
  if (const auto conflicts = BindConflicts(next, nullptr); !conflicts.empty())
    logger::Warning("xray config may not start: {}", conflicts.front().Text());
  RefusedInbounds leftOut;
  leaveOutUnbindable(next, leftOut);
  leaveOutMetrics(next, leftOut);
  Result<void> started = replace(next);
  return startWithoutCulprits(std::move(next), std::move(started), std::move(leftOut));
}

// Called when the core is down and `stored` has failed with `failure`, whichever inbounds were left out.
Result<void> XrayService::startWithEarlier(const Result<Config>& stored, const Error& failure) {
  troubles_.SetFailure(failure.Text);
  const std::string lastTemplate = ReadFile(GetLastTemplatePath(environment_)).value_or("");
  if (!lastTemplate.empty() && (!stored || stored->Template != lastTemplate))
    if (Result<Config> earlier = hooks_.GetConfigWith(lastTemplate))
      if (startWhatCan(*std::move(earlier)) && stored && test(*stored))
        unstartable_.Set(Unstartable{stored->Template, failure.Text});

  if (DidXrayCrash() && !stored && startWithFile())
    if (const auto run = latest_.Running()) return reconcile(*run, run->Notes.Read(), stored, "");

  if (!DidXrayCrash()) return troubles_.HoldBack(failure);
  troubles_.SetFailure(failure.Text);
  return tl::unexpected(failure);
}

// config.json needs no database, but it lacks the latest live changes. Those that
// shut somebody out are made again.
Result<void> XrayService::startWithFile() {
  Config file = TRY(FromJson<Config>(TRY(ReadFile(GetConfigPath(environment_)))));
  const std::shared_ptr<Run> last = latest_.Get();
  const auto withdrawn = last ? last->Notes.Read().Withdrawn(file) : std::vector<LiveSubject>();
  TRY(startWhatCan(std::move(file)));
  for (const auto& [tag, email] : withdrawn) std::ignore = email ? RemoveUser(tag, *email) : DelInbound(tag);
  return {};
}

void XrayService::rememberTemplate(const Config& running) const {
  const std::string path = GetLastTemplatePath(environment_);
  if (running.Template.empty() || ReadFile(path).value_or("") == running.Template) return;
  if (const auto written = WriteFile(path, running.Template, 0600); !written)
    logger::Warning("Failed to keep a copy of the xray template: {}", written.error().Text);
}

// A configuration that is held back -----------------------------------------------------------------------

// The core is restarted for this only if it can't be done live, and if everybody else is sure to be served
// again.
void XrayService::followClients(Run& run, const LiveChanges& changes, const Config& next) {
  const auto recorded = run.Process->GetConfig();
  const Config served = stillServed(changes.Apply(*recorded, next), next);
  const Update update{run, changes, served, changes.Apply(*recorded, served)};
  Result<HotDiff> plan = ComputeHotDiff(update.Running, served);
  std::optional<BuiltPieces> built = plan ? BuildHotDiff(loader_, run.Router, *plan) : std::nullopt;
  if (!built) {
    const Result<void> restarted = test(served) ? replace(served) : Fail("it wouldn't start again");
    if (!restarted)
      logger::Warning("the running core doesn't follow its clients: {}", restarted.error().Text);
    return;
  }
  if (plan->Empty() || !run.Api) return;
  Result<void> done = relays_.Prepare(served, plan->ChangedRelays);
  if (done)
    if (const auto applied = apply(update, *std::move(plan), *std::move(built)); !applied)
      done = tl::unexpected(applied.error());
  if (!done) logger::Warning("the running core doesn't follow its clients: {}", done.error().Text);
}

}  // namespace core
