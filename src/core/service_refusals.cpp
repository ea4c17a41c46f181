// How the core service keeps clients served, and disabled ones out, while the stored configuration is
// refused.
#include "base/files.h"
#include "base/logger.h"
#include "base/text.h"
#include "core/config/bind_conflicts.h"
#include "core/live/apply.h"
#include "core/program/executable.h"
#include "core/service.h"
#include "model/inbounds/settings.h"

namespace core {
namespace {

// Changes with everything but the inbound's clients.
std::string formOf(InboundConfig inbound) {
  inbound.Settings = {SortedJson(SettingsWithoutClients(inbound.Settings.Text))};
  return ToJson(inbound).Text;
}

// Returns nullopt if the accounts of `next` don't fit the running inbound.
std::optional<InboundConfig> withClientsOf(const InboundConfig& next, InboundConfig running) {
  if (running.Protocol != next.Protocol) return std::nullopt;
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

void XrayService::leaveOut(Config& next, RefusedInbounds refused, RefusedInbounds& all) {
  Omit(next.InboundConfigs, refused);
  std::ranges::move(refused, std::back_inserter(all));
}

RefusedInbounds XrayService::knownToFail(std::span<const InboundConfig> inbounds) const {
  RefusedInbounds refused;
  if (unstartable_.Inbounds.empty()) return refused;
  for (const InboundConfig& inbound : inbounds)
    if (const auto known = unstartable_.Inbounds.find(formOf(inbound)); known != unstartable_.Inbounds.end())
      refused.push_back({inbound.Tag, known->second});
  return refused;
}

// An inbound that doesn't run serves nobody, so leaving it out costs nothing and holds nothing else back.
RefusedInbounds XrayService::leaveOutNewcomers(const Update& update, Config& next) {
  Config newcomers;
  for (const InboundConfig& inbound : next.InboundConfigs)
    if (!FindInbound(update.Drift.Running, inbound.Tag) && !update.Changes.AddedInbound(inbound.Tag))
      newcomers.InboundConfigs.push_back(inbound);
  RefusedInbounds leftOut;
  leaveOut(newcomers, knownToFail(newcomers.InboundConfigs), leftOut);
  leaveOut(newcomers, FindUnbindableInbounds(newcomers.InboundConfigs), leftOut);
  leaveOut(newcomers, FindRefusedInbounds(loader_, next, newcomers.InboundConfigs), leftOut);
  Omit(next.InboundConfigs, leftOut);
  setLeftOut(leftOut);
  return leftOut;
}

void XrayService::setLeftOut(RefusedInbounds leftOut) {
  const std::lock_guard lock(state_);
  for (const RefusedInbound& inbound : leftOut)
    if (std::ranges::find(leftOut_, inbound) == leftOut_.end())
      logger::Error("Inbound {}: left out, {}", Quoted(inbound.Tag), inbound.Reason);
  leftOut_ = std::move(leftOut);
}

void XrayService::forgetLeftOut(const std::string& tag) {
  const std::lock_guard lock(state_);
  std::erase_if(leftOut_, [&](const RefusedInbound& inbound) { return inbound.Tag == tag; });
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
  const auto isRefused = [&] { return !started && DidXrayCrash() && !started.error().Is(ConfigNotWritten); };
  if (isRefused()) retryWithout(FindRefusedInbounds(loader_, next, next.InboundConfigs));
  if (isRefused()) {
    RefusedInbounds refused = FindUnstartableInbounds(environment_, next);
    for (const RefusedInbound& inbound : refused)
      unstartable_.Inbounds[formOf(*FindInbound(next, inbound.Tag))] = inbound.Reason;
    retryWithout(std::move(refused));
  }
  setLeftOut(std::move(leftOut));
  return started;
}

Result<void> XrayService::startWhatCan(Config next) {
  if (const auto conflicts = BindConflicts(next, nullptr); !conflicts.empty())
    logger::Warning("xray config may not start: {}", conflicts.front().Text());
  RefusedInbounds leftOut;
  leaveOut(next, knownToFail(next.InboundConfigs), leftOut);
  leaveOut(next, FindUnbindableInbounds(next.InboundConfigs), leftOut);
  Result<void> started = replace(next);
  return startWithoutCulprits(std::move(next), std::move(started), std::move(leftOut));
}

// Called when the core is down and `stored` has failed with `failure`, whichever inbounds were left out.
Result<void> XrayService::startWithEarlier(const Result<Config>& stored, const Error& failure) {
  setFailure(failure.Text);
  const bool isUnwritten = failure.Is(ConfigNotWritten);
  const std::string lastTemplate = ReadFile(GetLastTemplatePath(environment_)).value_or("");
  if (!isUnwritten && !lastTemplate.empty() && (!stored || stored->Template != lastTemplate))
    if (Result<Config> earlier = hooks_.GetConfigWith(lastTemplate))
      if (startWhatCan(*std::move(earlier)) && stored && test(*stored))
        unstartable_.Template.emplace(stored->Template, failure.Text);

  // The file's clients may be out of date, but it needs neither the database nor room on the disk.
  if (DidXrayCrash() && (isUnwritten || !stored))
    if (const auto file = FromJson<Config>(ReadFile(GetConfigPath(environment_)).value_or("")))
      if (replace(*file) && stored && !DidXrayCrash())
        return reconcile(*current(), {}, stored, Urge::IfNeeded);

  if (!DidXrayCrash()) return holdBack(failure);
  setFailure(failure.Text);
  return tl::unexpected(failure);
}

void XrayService::rememberTemplate(const Config& running) const {
  const std::string path = GetLastTemplatePath(environment_);
  if (running.Template.empty() || ReadFile(path).value_or("") == running.Template) return;
  if (const auto written = WriteFile(path, running.Template, 0600); !written)
    logger::Warning("Failed to keep a copy of the xray template: {}", written.error().Text);
}

// A configuration that is held back -----------------------------------------------------------------------

// Records the reason for the status page.
tl::unexpected<Error> XrayService::holdBack(const Error& reason) {
  const std::lock_guard lock(state_);
  heldBack_ = "config refused: " + reason.Text;
  return Fail("xray {}", heldBack_);
}

// A restart closes the connections of the clients that left, but it is made only if everybody else is sure to
// be served again. Otherwise they are removed live, and the notes keep the restart owed.
void XrayService::followClients(Run& run, const LiveChanges& changes, const Config& next) {
  const auto recorded = run.Process->GetConfig();
  const Config served = stillServed(changes.Compare(*recorded, next).Running, next);
  const Update update{run, changes, served, changes.Compare(*recorded, served)};
  std::optional<HotDiff> plan = ComputeHotDiff(update.Drift.Running, served);
  if (!plan || restartToDropClients(plan->DropsUsers() || update.Drift.DropsClients)) {
    const Result<void> restarted = test(served) ? replace(served) : Fail("it wouldn't start again");
    if (restarted || running().get() != &run) return;
    logger::Debug("the core is not restarted for the clients that left: {}", restarted.error().Text);
  }
  if (!plan || plan->Empty() || !run.Api) return;
  for (const UserOp& user : plan->DroppedClients) run.Notes.Note({user.Tag, user.Email}, {Presence::Removed});
  std::optional<BuiltPieces> built = BuildHotDiff(loader_, *plan);
  if (!built) return;
  if (const auto applied = apply(update, *std::move(plan), *std::move(built)); !applied)
    logger::Warning("the running core doesn't follow its clients: {}", applied.error().Text);
}

}  // namespace core
