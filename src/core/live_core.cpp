#include "core/live_core.h"

#include <thread>

#include "base/errand.h"
#include "base/logger.h"
#include "base/text.h"
#include "core/config/bind_conflicts.h"
#include "core/config/users.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr auto reconnectTime = 2s;
constexpr auto readTime = 2s;

// The core lets go of a connection that was shut, and counts its last bytes.
constexpr auto untilCounted = 100ms;

// Thousands may return one after the other, and the counters of as many clients take a while to read. So they
// aren't read again for this many times as long.
constexpr int pauseOfReadings = 5;

// A restart cuts off everybody, so one is made for all who leave within this time.
constexpr auto untilRestart = 3min;

tl::unexpected<Error> notRunning() { return FailAs(XrayNotRunning, "local xray is not running"); }

bool isThereAlready(const Error& error) { return IsExistingTagErr(error) || IsUserExistsErr(error); }

bool isSilence(const Error& error) { return error.Is(Unavailable) || error.Is(Unanswered); }

// Returns the subject's state after a call, or nullopt if it existed already: whatever added it has recorded
// that.
std::optional<Presence> presenceAfter(const Result<void>& done, Presence wanted) {
  if (done) return wanted;
  if (wanted == Presence::Added && isThereAlready(done.error())) return std::nullopt;
  if (wanted == Presence::Removed && IsMissingHandlerErr(done.error())) return Presence::Missing;
  return Presence::Unknown;
}

const LiveNote removed{.Is = Presence::Removed, .IsConfirmed = true};

// The core reports success for a transparent proxy even if its listener doesn't work.
LiveNote noteOf(const InboundConfig& added) {
  return {.Is = Presence::Added,
          .IsConfirmed = !UsesTproxy(added),
          .Inbound = std::make_shared<InboundConfig>(added)};
}

}  // namespace

Result<void> LiveCore::change(const LiveSubject& subject, const LiveNote& wanted, const Call& callCore,
                              const Follow& follow) {
  // After an import, the core is restarted without what was stored before.
  const auto call = [&](CoreApi& api) -> Result<void> {
    TRY(Errand::Check());
    return callCore(api);
  };
  const bool wasPlanned = IsBeingPlanned;
  const std::lock_guard turn(Turn);
  std::shared_ptr<Run> run = sources_.Latest.Running();
  if (!run || !run->Api) return notRunning();
  Result<void> done = call(*run->Api);
  if (!done && done.error().Is(Unavailable)) {
    run = sources_.Latest.Running();
    if (!run || !run->Api) return notRunning();
    run->Api->WaitUntilReady(reconnectTime);
    done = call(*run->Api);
  }
  if (const auto presence = presenceAfter(done, wanted.Is))
    run->Notes.Note(subject, *presence == wanted.Is ? wanted : LiveNote{*presence});
  if (done) follow(*run->Served);

  if (!done && !sources_.Latest.IsStarting && isSilence(done.error()))
    sources_.Owed.Add(Debt::Comparison, "the core did not answer", 0s);
  if (!wasPlanned && !IsBeingPlanned) return done;
  // The comparison either read what is stored before this change, or has applied the change already.
  sources_.Owed.Add(Debt::Comparison, "a change met a restart", 0s);
  return !done && isThereAlready(done.error()) ? Result<void>() : done;
}

// Inbounds --------------------------------------------------------------------------------------------------

// Returns the inbound with the names that its clients have in the core.
Result<InboundConfig> LiveCore::admit(Run& run, const InboundConfig& inbound) {
  std::vector<std::string> emails;
  if (!HasAccounts(inbound))
    VisitUsers(inbound, [&](const std::string& email, auto) { emails.push_back(email); });
  auto people = std::make_shared<const People>(TRY(sources_.FindPeople(emails)));
  Config config{.InboundConfigs = {inbound}, .People = std::move(people)};
  return run.InCore(std::move(config)).InboundConfigs.front();
}

Result<Built> LiveCore::buildInbound(const InboundConfig& inbound) {
  Result<BuiltPieces> built = sources_.Loader.Build({.Inbounds = {ToJson(inbound)}});
  if (!built) logger::Debug("Failed to build inbound Detur: {}", built.error().Text);
  TRY(TryBind(inbound));
  if (MeetsOldHttp3Socket(inbound)) return Fail("the core needs a restart to free port {}", inbound.Port);
  return std::move(TRY(std::move(built)).Inbounds.front());
}

Result<void> LiveCore::addBuilt(const InboundConfig& inbound, const Built& built,
                                const std::string& replaced) {
  bool isRefused = false;
  const auto add = [&](CoreApi& api) {
    const Result<void> done = api.AddInbound(built);
    isRefused = !done && !isThereAlready(done.error()) && !isSilence(done.error());
    return done;
  };
  const Result<void> added = change({inbound.Tag}, noteOf(inbound), add,
                                    [&](Roster& served) { served.PutInbound(inbound, replaced); });
  if (added) sources_.Troubles.ForgetLeftOut(inbound.Tag);
  // One that failed to listen keeps its tag. Once that is gone, it can be left out without a restart.
  if (isRefused) std::ignore = DelInbound(inbound.Tag);
  return added;
}

Result<void> LiveCore::AddInbound(const InboundConfig& stored) {
  const auto run = sources_.Latest.Running();
  if (!run) return notRunning();
  const InboundConfig inbound = TRY(admit(*run, stored));
  const Built built = TRY(buildInbound(inbound));
  if (awaitsRules(*run)) return {};
  TakeOver(*run, {&inbound, 1});
  return addBuilt(inbound, built, "");
}

Result<void> LiveCore::ReplaceInbound(const std::string& oldTag, const InboundConfig& stored) {
  const auto run = sources_.Latest.Running();
  if (!run) return notRunning();
  const InboundConfig inbound = TRY(admit(*run, stored));
  const Built built = TRY(buildInbound(inbound));
  TakeOver(*run, {&inbound, 1});
  // Its clients stay connected until it is known whom its successor lacks.
  if (removeInbound(oldTag, [](Roster&) {}))
    logger::Debug("Old inbound deleted on local: {}", oldTag);  // it may not have been there
  Result<void> added = addBuilt(inbound, built, oldTag);
  if (!added) run->Served->RemoveInbound(oldTag);
  return added;
}

Result<void> LiveCore::DelInbound(const std::string& tag) {
  return removeInbound(tag, [&](Roster& served) { served.RemoveInbound(tag); });
}

Result<void> LiveCore::removeInbound(const std::string& tag, const Follow& follow) {
  sources_.Troubles.ForgetLeftOut(tag);
  return change(
      {tag}, removed, [&](CoreApi& api) { return api.DelInbound(tag); }, follow);
}

// Users -----------------------------------------------------------------------------------------------------

Result<void> LiveCore::AddUser(const std::string& protocol, const std::string& tag,
                               const json::object& client) {
  const auto run = sources_.Latest.Running();
  if (!run) return notRunning();
  std::string name(FindText(client, "email"));
  if (const People people = TRY(sources_.FindPeople({name})); !people.empty()) {
    const std::int64_t row = people.begin()->second;
    const bool isNew = !run->Names->Knows(row);
    const std::string formerName = run->Served->FormerName(protocol, client);
    name = run->Names->Join(name, row, formerName);
    if (awaitsRules(*run) && isNew) return {};
    // Whoever returns may have a connection open, which goes on.
    if (run->Names->AreWaiting() && name != formerName) endNow();
    handOver(*run);
  }
  json::object user = client;
  user["email"] = name;
  const LiveNote note{.Is = Presence::Added, .IsConfirmed = true, .Account = LiveAccount(protocol, user)};
  return change(
      {tag, name}, note, [&](CoreApi& api) { return api.AddUser(protocol, tag, user); },
      [&](Roster& served) { served.AddUser(protocol, tag, user); });
}

Result<void> LiveCore::RemoveUser(const std::string& tag, const std::string& email) {
  const auto run = sources_.Latest.Running();
  if (!run) return notRunning();
  const std::string name = run->Names->Of(email);
  return change(
      {tag, name}, removed, [&](CoreApi& api) { return api.RemoveUser(tag, name); },
      [&](Roster& served) { served.RemoveUser(tag, name); });
}

// Whoever is blocked must be so from his first connection on. The comparison brings rules before clients.
bool LiveCore::awaitsRules(const Run& run) {
  if (run.Names->FitRules()) return false;
  sources_.Owed.Add(Debt::Comparison, "rules that name clients", 0s);
  return true;
}

// Connections -----------------------------------------------------------------------------------------------

bool LiveCore::EndLeavers(std::chrono::milliseconds settled) {
  const auto run = sources_.Latest.Running();
  if (!run) return false;
  run->Endings.Readmit(run->Served->TakeReturned());  // first, as they may have left again since
  const std::vector<Leaver> leavers = run->Served->TakeLeavers(settled);
  std::string reason = sources_.EndsConnections() ? run->Endings.End(leavers) : "";
  if (reason.empty() && run->Api) reason = run->Endings.Check(*run->Api, sources_.Counters);
  if (!reason.empty()) sources_.Owed.Add(Debt::Restart, reason, untilRestart);
  return !leavers.empty();
}

void LiveCore::endNow() {
  if (EndLeavers(0s)) std::this_thread::sleep_for(untilCounted);
}

std::vector<Unended> LiveCore::EndConnections(std::vector<Leaver> clients) const {
  const auto run = sources_.Latest.Running();
  const auto connections = run ? run->Process->GetConnections() : nullptr;
  if (!connections) return {};
  for (Leaver& client : clients) client.Name = run->Names->Of(client.Name);
  return connections->End(clients);
}

void LiveCore::TakeOver(Run& run, std::span<const InboundConfig> inbounds) {
  for (const InboundConfig& inbound : inbounds)
    if (!run.Names->GiveTag(inbound.Tag, inbound.InboundID)) run.Served->GiveUpTag(inbound.Tag);
  endNow();
  handOver(run);
}

void LiveCore::handOver(Run& run) {
  if (!run.Names->AreWaiting()) return;
  const auto now = [] { return std::chrono::steady_clock::now(); };
  const auto start = now();
  if (run.Api && start >= mayReadFrom_.load()) {
    if (const auto read = sources_.Counters.Read(*run.Api, *run.Names, readTime); !read)
      logger::Debug("names are handed over with what was counted under them: {}", read.error().Text);
    mayReadFrom_ = now() + pauseOfReadings * (now() - start);
  }
  run.Names->HandOver();
}

}  // namespace core
