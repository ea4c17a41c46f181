#include "core/live_core.h"

#include <thread>
#include <unordered_set>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "base/threads/parallel.h"
#include "core/config/bind_conflicts.h"
#include "core/config/users.h"
#include "core/live/http3_port.h"
#include "model/emails.h"
#include "model/ports.h"
#include "model/protocols.h"

namespace core {
namespace {

using namespace std::chrono_literals;

// Others wait for their turn meanwhile, and with them the writes that make live changes.
constexpr std::size_t mostInTurn = 256;

constexpr auto reconnectTime = 2s;
constexpr auto readTime = 2s;

// The core lets go of a connection that was shut, and counts its last bytes.
constexpr auto untilCounted = 100ms;

// Thousands may return one after the other, and the counters of as many clients take a while to read. So they
// aren't read again for this many times as long.
constexpr int pauseOfReadings = 5;

// A restart cuts off everybody, so one is made for all who leave within this time.
constexpr auto untilRestart = 3min;

// Says what the core says of an inbound that it doesn't know.
tl::unexpected<Error> neverThere(std::int64_t inboundId) {
  return Fail("failed to get handler: inbound {} not found", inboundId);
}

tl::unexpected<Error> notRunning() { return FailAs(XrayNotRunning, "local xray is not running"); }

bool isThereAlready(const Error& error) { return IsExistingTagErr(error) || IsUserExistsErr(error); }

bool isCutOff(const Result<void>& done) { return !done && done.error().Is(Unavailable); }
bool isSilence(const Result<void>& done) { return isCutOff(done) || (!done && done.error().Is(Unanswered)); }

// Returns the subject's state after a call, or nullopt if it existed already: whatever added it has recorded
// that.
std::optional<Presence> presenceAfter(const Result<void>& done, Presence wanted) {
  if (done) return wanted;
  if (wanted == Presence::Added && isThereAlready(done.error())) return std::nullopt;
  if (wanted == Presence::Removed && IsMissingHandlerErr(done.error())) return Presence::Missing;
  return Presence::Unknown;
}

// Returns how many changes, from the first, have no email in common and are enough for one turn.
std::size_t countDistinct(std::span<const AccountChange> changes) {
  std::unordered_set<std::string> emails;
  std::size_t count = 0;
  for (; count < std::min(changes.size(), mostInTurn); ++count) {
    const auto& [gone, next] = changes[count];
    const std::string before = FoldedEmail(gone);
    const std::string after = next ? FoldedEmail(FindText(*next, "email")) : before;
    if (emails.contains(before) || emails.contains(after)) break;
    emails.insert({before, after});
    emails.erase("");  // of those who are added
  }
  return count;
}

// Whether the core has the client already as he is to be, whatever he is called now. `account` is what it has
// of him. Whoever is added again loses connections: with WireGuard, nothing arrives until his next handshake.
bool isUpToDate(const Run& run, const std::string& protocol, const std::string& account,
                const AccountChange& change, const People& people) {
  if (change.Gone.empty() || !change.Next) return false;
  const auto person = people.find(std::string(FindText(*change.Next, "email")));
  if (person == people.end()) return false;
  const std::string name = run.Names->Of(change.Gone);
  return run.Names->PayerOf(name) == person->second && run.Names->Fits(name, person->first) &&
         account == LiveAccount(protocol, *change.Next);
}

const LiveNote removed{.Is = Presence::Removed, .IsConfirmed = true};

// Returns null unless there is a run whose connections are known.
std::shared_ptr<Connections> connectionsOf(const std::shared_ptr<Run>& run) {
  return run ? run->Process->GetConnections() : nullptr;
}

}  // namespace

// Live changes and comparisons don't wait for each other, except for the moment in which one of them changes
// an inbound. Each change is written down (LastServed), made, and noted in the run (live/notes.h), in this
// order and under the turn. After one that met a comparison, another comparison is owed.

Result<void> LiveCore::change(const std::shared_ptr<Run>& run, Change change) {
  return changeAtOnce(run, {std::move(change)}).front();
}

// Names and tags of one run may belong to others in the next, which a comparison brings up to date.
bool LiveCore::isCurrent(const std::shared_ptr<Run>& run) {
  const auto current = sources_.Latest.Running();
  if (current == run) return run->Api != nullptr;
  if (current || IsBeingPlanned) sources_.Owed.Add(Debt::Comparison, "a change met a restart", 0s);
  return false;
}

// Skips changes without a call.
std::vector<Result<void>> LiveCore::changeAtOnce(const std::shared_ptr<Run>& run,
                                                 const std::vector<Change>& changes) {
  if (std::ranges::none_of(changes, [](const Change& change) { return change.Call != nullptr; }))
    return std::vector<Result<void>>(changes.size());
  const std::vector<Result<void>> none(changes.size(), notRunning());
  const bool wasPlanned = IsBeingPlanned;
  keep(*run, changes);
  const LockGuard turn(Turn);
  if (!isCurrent(run)) return none;
  const auto make = [&](std::size_t i) -> Result<void> {
    if (!changes[i].Call) return {};
    TRY(Errand::Check());  // after an import, the core is restarted without what was stored before
    return changes[i].Call(*run->Api);
  };
  std::vector<Result<void>> done = Parallel(changes.size(), CallsAtOnce, make);
  if (std::ranges::any_of(done, isCutOff)) {
    if (!isCurrent(run)) return none;
    run->Api->WaitUntilReady(reconnectTime);
    for (std::size_t i = 0; i < done.size(); ++i)
      if (isCutOff(done[i])) done[i] = make(i);
  }
  for (std::size_t i = 0; i < done.size(); ++i) {
    const Change& made = changes[i];
    if (!made.Call) continue;
    if (const auto presence = presenceAfter(done[i], made.Wanted.Is))
      run->Notes.Note(made.Subject, *presence == made.Wanted.Is ? made.Wanted : LiveNote{*presence});
    if (done[i]) made.Follow(*run->Served);
  }

  if (!sources_.Latest.IsStarting && std::ranges::any_of(done, isSilence))
    sources_.Owed.Add(Debt::Comparison, "the core did not answer", 0s);
  if (!wasPlanned && !IsBeingPlanned) return done;
  // The comparison either read what is stored before this change, or has applied the change already.
  sources_.Owed.Add(Debt::Comparison, "a change met a restart", 0s);
  for (Result<void>& result : done)
    if (!result && isThereAlready(result.error())) result = {};
  return done;
}

// Writes the changes down before they are made, as they are stored whatever becomes of them here.
void LiveCore::keep(const Run& run, const std::vector<Change>& changes) {
  std::vector<LastServed::Change> kept;
  for (const Change& change : changes) {
    if (!change.Call) continue;
    LastServed::Change& one = kept.emplace_back(change.Kept);
    one.InboundID = run.Names->InboundOf(change.Subject.Tag).value_or(0);
    const auto addRow = [&](const std::string& name, auto) {
      if (const auto row = run.Names->PayerOf(name)) one.Rows.emplace(name, *row);
    };
    if (one.User) addRow(one.Name, nullptr);
    if (one.Inbound) VisitUsers(*one.Inbound, addRow);
  }
  sources_.LastServed.Note(kept);
}

// Writes down who has left a core that is down: it may be started when nobody can tell.
void LiveCore::keepOut(std::int64_t inboundId, std::span<const AccountChange> changes) {
  const auto last = sources_.Latest.Get();
  std::vector<LastServed::Change> kept;
  for (const AccountChange& change : changes)
    if (!change.Gone.empty())
      kept.push_back({.InboundID = inboundId, .Name = last ? last->Names->Of(change.Gone) : change.Gone});
  sources_.LastServed.Note(kept);
}

// Inbounds --------------------------------------------------------------------------------------------------

// Returns the inbound with the names that its clients have in the core.
Result<InboundConfig> LiveCore::admit(Run& run, const InboundConfig& inbound) {
  std::vector<std::string> emails;
  if (!HasAccounts(inbound))
    VisitUsers(inbound, [&](const std::string& email, auto) { emails.push_back(email); });
  auto people = std::make_shared<const People>(TRY(sources_.FindPeople(emails)));
  if (!pauses_.Read().empty()) sources_.Owed.Add(Debt::Comparison, "somebody is kept out", 0s);
  // A client who is called like an account needs another name, and GuardPrivateNetworks may add rules.
  if (!ProtocolOf(inbound.Protocol).HasClients())
    sources_.Owed.Add(Debt::Comparison, "the names of accounts, and rules", 0s);
  Config config{.InboundConfigs = {inbound}, .People = std::move(people)};
  InboundConfig admitted = std::move(run.InCore(std::move(config)).InboundConfigs.front());
  DropTakenReverses(*run.Process->GetConfig(), admitted);
  return admitted;
}

Result<Built> LiveCore::buildInbound(const Run& run, const InboundConfig& inbound) {
  Result<BuiltPieces> built = sources_.Loader.Build({.Inbounds = {ToJson(inbound)}});
  if (!built) logger::Debug("Failed to build inbound: {}", built.error().Text);
  TRY(TryBind(inbound));
  TRY(CheckHttp3Port(*run.Process, inbound));
  return std::move(TRY(std::move(built)).Inbounds.front());
}

Result<void> LiveCore::addBuilt(const std::shared_ptr<Run>& run, const InboundConfig& inbound,
                                const Built& built) {
  bool isRefused = false;
  const auto shared = std::make_shared<const InboundConfig>(inbound);
  const auto add = [&](CoreApi& api) -> Result<void> {
    // A comparison may have brought it since it was stored. Who has connected since must not be cut off.
    if (run->Notes.HasInbound(*run->Process->GetConfig(), inbound.Tag))
      return Fail("there is an inbound with the existing tag {}", Quoted(inbound.Tag));
    FreeHttp3Port(*run->Process, inbound);
    Result<void> done = api.AddInbound(built);
    isRefused = !done && !isThereAlready(done.error()) && !isSilence(done);
    return done;
  };
  const Result<void> added =
      change(run, {.Subject = {inbound.Tag},
                   .Wanted = {.Is = Presence::Added, .IsConfirmed = true, .Inbound = shared},
                   .Call = add,
                   .Follow = [&](Roster& served) { served.PutInbound(inbound); },
                   .Kept = {.Inbound = shared}});
  if (added) sources_.Troubles.ForgetLeftOut(inbound.InboundID);
  // One that failed to listen keeps its tag. Once that is gone, it can be left out without a restart.
  if (isRefused) std::ignore = DelInbound(inbound.InboundID);
  return added;
}

Result<void> LiveCore::AddInbound(const InboundConfig& stored) {
  const auto run = sources_.Latest.Running();
  if (!run) return notRunning();
  const InboundConfig inbound = TRY(admit(*run, stored));
  const Built built = TRY(buildInbound(*run, inbound));
  if (awaitsComparison(*run, inbound)) return {};
  TakeOver(*run);
  return addBuilt(run, inbound, built);
}

Result<void> LiveCore::ReplaceInbound(const InboundConfig& stored) {
  const auto run = sources_.Latest.Running();
  if (!run) return notRunning();
  const InboundConfig inbound = TRY(admit(*run, stored));
  const Built built = TRY(buildInbound(*run, inbound));
  if (awaitsComparison(*run, inbound)) return {};
  TakeOver(*run);
  // Its clients stay connected until it is known whom its successor lacks.
  if (removeInbound(run, inbound, [](Roster&) {}))
    logger::Debug("Old inbound deleted on local: {}", stored.Tag);  // it may not have been there
  Result<void> added = addBuilt(run, inbound, built);
  if (!added) run->Served->RemoveInbound(inbound.Tag);
  return added;
}

Result<void> LiveCore::DelInbound(std::int64_t inboundId) {
  sources_.Troubles.ForgetLeftOut(inboundId);
  const auto last = sources_.Latest.Get();
  if (!last) {
    sources_.LastServed.Note(std::array{LastServed::Change{.InboundID = inboundId}});
    return notRunning();
  }
  const InboundConfig gone{.Tag = last->Names->Tags().Of(inboundId), .InboundID = inboundId};
  if (gone.Tag.empty()) return neverThere(inboundId);
  // Without the last one of these, GuardPrivateNetworks leaves the outbounds as they were.
  const auto recorded = last->Process->GetConfig();
  if (const InboundConfig* known = FindInbound(*recorded, gone.Tag); known && HasAccounts(*known))
    sources_.Owed.Add(Debt::Comparison, "who is kept out of private networks", 0s);
  return removeInbound(last, gone, [&](Roster& served) { served.RemoveInbound(gone.Tag); });
}

Result<void> LiveCore::removeInbound(const std::shared_ptr<Run>& run, const InboundConfig& inbound,
                                     const Follow& follow) {
  return change(run, {.Subject = {inbound.Tag},
                      .Wanted = removed,
                      .Call = [&](CoreApi& api) { return api.DelInbound(inbound.Tag); },
                      .Follow = follow,
                      .Kept = {}});
}

// Users -----------------------------------------------------------------------------------------------------

LiveCore::Change LiveCore::addition(const std::string& protocol, const std::string& tag,
                                    const json::object& user) {
  const std::string name(FindText(user, "email"));
  return {.Subject = {tag, name},
          .Wanted = {.Is = Presence::Added, .IsConfirmed = true, .Account = LiveAccount(protocol, user)},
          .Call = [=](CoreApi& api) { return api.AddUser(protocol, tag, user); },
          .Follow = [=](Roster& served) { served.AddUser(protocol, tag, user); },
          .Kept = {.Name = name, .User = user}};
}

LiveCore::Change LiveCore::removal(const std::string& tag, const std::string& name) {
  return {.Subject = {tag, name},
          .Wanted = removed,
          .Call = [=](CoreApi& api) { return api.RemoveUser(tag, name); },
          .Follow = [=](Roster& served) { served.RemoveUser(tag, name); },
          .Kept = {.Name = name}};
}

Result<void> LiveCore::AddUser(const std::string& protocol, std::int64_t inboundId,
                               const json::object& user) {
  return ChangeUsers(protocol, inboundId, std::array{AccountChange{.Next = user}}).front();
}

Result<void> LiveCore::RemoveUser(std::int64_t inboundId, const std::string& email) {
  return ChangeUsers("", inboundId, std::array{AccountChange{.Gone = email}}).front();
}

std::vector<Result<void>> LiveCore::ChangeUsers(const std::string& protocol, std::int64_t inboundId,
                                                std::span<const AccountChange> changes) {
  std::vector<Result<void>> done;
  while (!changes.empty()) {
    const std::size_t count = countDistinct(changes);
    std::ranges::move(changeDistinct(protocol, inboundId, changes.first(count)), std::back_inserter(done));
    changes = changes.subspan(count);
  }
  return done;
}

// First removes all who go, so that it is known who returns with the credential of one who has gone.
std::vector<Result<void>> LiveCore::changeDistinct(const std::string& protocol, std::int64_t inboundId,
                                                   std::span<const AccountChange> changes) {
  const auto fail = [&](const Error& error) {
    return std::vector<Result<void>>(changes.size(), tl::unexpected(error));
  };
  const auto run = sources_.Latest.Running();
  if (!run) {
    keepOut(inboundId, changes);
    return fail(notRunning().value());
  }
  const std::string tag = run->Names->Tags().Of(inboundId);
  if (tag.empty()) return fail(neverThere(inboundId).value());
  std::vector<std::string> emails;
  for (const AccountChange& change : changes)
    if (change.Next) emails.emplace_back(FindText(*change.Next, "email"));
  const Result<People> people = emails.empty() ? People() : sources_.FindPeople(emails);
  if (!people) return fail(people.error());

  std::vector<std::string> replaced(changes.size());  // their names in the core
  for (std::size_t i = 0; i < changes.size(); ++i)
    if (!changes[i].Gone.empty() && changes[i].Next) replaced[i] = run->Names->Of(changes[i].Gone);
  const auto accounts = run->Notes.AccountsOf(*run->Process->GetConfig(), tag, replaced);

  std::vector<Change> steps(changes.size());
  for (std::size_t i = 0; i < changes.size(); ++i)
    if (!changes[i].Gone.empty() && !isUpToDate(*run, protocol, accounts[i], changes[i], *people))
      steps[i] = removal(tag, run->Names->Of(changes[i].Gone));
  std::vector<Result<void>> done = changeAtOnce(run, steps);

  for (std::size_t i = 0; i < changes.size(); ++i) {
    const bool isGone = steps[i].Call || changes[i].Gone.empty();
    steps[i] = {};
    if (!changes[i].Next || (!done[i] && !IsMissingUserErr(done[i].error()))) continue;
    const auto user = admit(*run, protocol, *changes[i].Next, *people);
    if (isGone && user) {
      run->Served->Expect(tag, std::string(FindText(*user, "email")));
      steps[i] = addition(protocol, tag, *user);
    } else done[i] = {};
  }
  handOver(*run);
  std::vector<Result<void>> added = changeAtOnce(run, steps);
  for (std::size_t i = 0; i < changes.size(); ++i)
    if (steps[i].Call) done[i] = std::move(added[i]);
  return done;
}

void LiveCore::SetUsers(const std::string& protocol, std::int64_t inboundId,
                        const std::vector<json::object>& users) {
  const auto run = sources_.Latest.Running();
  if (!run) return;
  const std::string tag = run->Names->Tags().Of(inboundId);
  const auto [surplus, missing] = run->Served->Compare(protocol, tag, users);
  std::vector<Result<void>> done;
  for (std::size_t first = 0; first < surplus.size(); first += mostInTurn) {
    std::vector<Change> removals;
    for (const std::string& name :
         std::span(surplus).subspan(first, std::min(mostInTurn, surplus.size() - first)))
      removals.push_back(removal(tag, name));
    std::ranges::move(changeAtOnce(run, removals), std::back_inserter(done));
  }
  std::vector<AccountChange> additions;
  for (const json::object& user : missing) additions.push_back({.Next = user});
  std::ranges::move(ChangeUsers(protocol, inboundId, additions), std::back_inserter(done));
  if (std::ranges::any_of(done, [](const auto& one) { return !one && !IsMissingUserErr(one.error()); }))
    sources_.Owed.Add(Debt::Comparison, "the clients of a relay", 0s);
}

bool LiveCore::HasInbound(std::int64_t inboundId) const {
  const auto run = sources_.Latest.Running();
  const std::string tag = run ? run->Names->Tags().Of(inboundId) : "";
  return !tag.empty() && run->Notes.HasInbound(*run->Process->GetConfig(), tag);
}

// Returns the client with his name in the core, or nullopt if he must wait for a rule.
std::optional<json::object> LiveCore::admit(Run& run, const std::string& protocol, const json::object& client,
                                            const People& people) {
  const auto person = people.find(std::string(FindText(client, "email")));
  if (person == people.end()) return client;
  const auto& [email, row] = *person;
  if (pauses_.Read().contains(row)) return std::nullopt;
  const bool isNew = !run.Names->Knows(row);
  const std::string formerName = run.Served->FormerName(protocol, client);
  const std::string name = run.Names->Join(email, row, formerName);
  if (awaitsRules(run) && isNew) return std::nullopt;
  // Whoever returns may have a connection open, which goes on.
  if (run.Names->AreWaiting() && name != formerName) endNow();
  json::object user = client;
  user["email"] = name;
  DropTakenReverse(*run.Process->GetConfig(), user);
  return user;
}

// Whoever is blocked must be so from his first connection on. The comparison brings rules before inbounds and
// clients.
bool LiveCore::awaitsRules(const Run& run) { return !run.Names->FitRules() && leaveToComparison(); }

// Also looks for rules that name the inbound, and are stored but on their way, and for those by which the
// panel keeps clients with accounts out of private networks (GuardPrivateNetworks). Whether an inbound that
// was left out may return, only the assembly can tell.
bool LiveCore::awaitsComparison(const Run& run, const InboundConfig& inbound) {
  if (awaitsRules(run)) return true;
  const auto recorded = run.Process->GetConfig();
  const InboundConfig* known = FindInbound(*recorded, inbound.Tag);
  const bool isGuarded = !HasAccounts(inbound) || (known && HasAccounts(*known));
  const bool isRuled =
      run.Names->Tags().AreRuled(inbound.Tag) && recorded->RouterConfig != run.Names->Rules();
  const RefusedInbounds leftOut = sources_.Troubles.Read().LeftOut;
  const bool wasLeftOut = std::ranges::count(leftOut, inbound.InboundID, &RefusedPart::InboundID) > 0;
  return (!isGuarded || isRuled || wasLeftOut) && leaveToComparison();
}

bool LiveCore::leaveToComparison() {
  sources_.Owed.Add(Debt::Comparison, "what must not come before its rules or without a verdict", 0s);
  return true;
}

// Connections -----------------------------------------------------------------------------------------------

bool LiveCore::EndLeavers(std::chrono::milliseconds settled) {
  const auto run = sources_.Latest.Running();
  if (!run) return false;
  run->Endings.Readmit(run->Served->TakeReturned());  // first, as they may have left again since
  const std::vector<Leaver> leavers = run->Served->TakeLeavers(settled);
  std::string reason = sources_.EndsConnections() ? run->Endings.End(leavers) : "";
  if (reason.empty() && run->Api) reason = run->Endings.Check(*run->Api, sources_.Counters, tellOf(*run));
  if (!reason.empty()) sources_.Owed.Add(Debt::Restart, reason, untilRestart);
  return !leavers.empty();
}

Tell LiveCore::tellOf(const Run& run) const {
  return [this, names = run.Names](const std::string& name, const std::string& what) {
    sources_.Tell(names->EmailOf(name), what);
  };
}

void LiveCore::EndFloods() {
  if (pauses_.TakeEnded()) sources_.Owed.Add(Debt::Comparison, "somebody's pause is over", 0s);
  const auto run = sources_.Latest.Running();
  if (!run) return;
  const auto load = [&]() -> CoreLoad {
    const auto [used, total] = sources_.GetMemory();
    // Elsewhere it is others who use up the memory.
    const bool isCores = 2 * run->Process->MemoryInUse() > total;
    const auto [busy, all] = sources_.GetProcessorTimes();
    return {.Descriptors = run->Process->DescriptorsInUse(),
            .Memory = isCores ? static_cast<double>(used) / static_cast<double>(total) : 0,
            .Processors = {run->Process->ProcessorTime(), busy, all},
            .IsSilent = run->MissedAnswers > 0};
  };
  const Opener flooder = run->Floods.Check(load);
  if (flooder.Name.empty()) return;
  run->MissedAnswers = 0;  // the core needs a moment to recover, and a restart would break everybody's
  const auto client = run->Names->PayerOf(flooder.Name);
  if (client && pauses_.Read().contains(*client)) return;  // what he had opened before he was kept out
  const std::string next =
      beginPause(run, flooder.Name)
          ? fmt::format("as he has done so before, he is kept out for {} minutes", Pauses::Length.count())
          : "they were ended";
  tellOf (*run)(flooder.Name,
                fmt::format("he had opened {} connections, which used up the core; {}", flooder.Flows, next));
}

// Takes a client out of the core if he has used it up before. Returns whether he has.
bool LiveCore::beginPause(const std::shared_ptr<Run>& run, const std::string& name) {
  const auto client = run->Names->PayerOf(name);
  if (!client || *client == Owners::Nobody || !pauses_.Note(*client)) return false;
  const std::vector<Leaver> his = run->Served->ConnectionsOf(name);
  std::set<std::int64_t> inbounds;
  for (const Leaver& leaver : his)
    if (const auto inbound = run->Names->InboundOf(leaver.Door.Tag)) inbounds.insert(*inbound);
  for (const std::int64_t inbound : inbounds)
    if (const auto removed = RemoveUser(inbound, run->Names->EmailOf(name)); !removed)
      logger::Debug("{} is kept out by a comparison: {}", Quoted(name), removed.error().Text);
  connectionsOf(run)->End(his);  // what he has opened meanwhile
  return true;
}

void LiveCore::endNow() {
  if (EndLeavers(0s)) std::this_thread::sleep_for(untilCounted);
}

std::vector<Sighting> LiveCore::TakeSightings(std::vector<std::string> watched) const {
  const auto run = sources_.Latest.Running();
  const auto connections = connectionsOf(run);
  if (!connections) return {};
  for (std::string& client : watched) client = run->Names->Of(client);
  std::vector<Sighting> sightings = connections->TakeSightings(watched);
  for (Sighting& sighting : sightings) sighting.Name = run->Names->EmailOf(sighting.Name);
  return sightings;
}

std::vector<std::pair<LiveCore::Visit, std::string>> LiveCore::KeepOut(
    const std::vector<Visit>& visits) const {
  std::vector<std::pair<Visit, std::string>> left;
  const auto run = sources_.Latest.Running();
  const auto connections = connectionsOf(run);
  if (!connections) return left;
  for (const Visit& visit : visits) run->Served->KeepOut(run->Names->Of(visit.Email), visit.Address);
  for (const Unended& one : connections->End(leaversOf(*run, visits, Tcp | Udp)))
    left.push_back({{run->Names->EmailOf(one.Leaver.Name), one.Leaver.Addresses.front()}, one.Reason});
  return left;
}

void LiveCore::LetIn(const std::vector<Visit>& visits) const {
  const auto run = sources_.Latest.Running();
  const auto connections = connectionsOf(run);
  if (!connections) return;
  for (const Visit& visit : visits) run->Served->LetIn(run->Names->Of(visit.Email), visit.Address);
  connections->Readmit(leaversOf(*run, visits, Udp));
}

void LiveCore::TidyUp(const std::vector<Visit>& visits) const {
  const auto run = sources_.Latest.Running();
  const auto connections = connectionsOf(run);
  if (connections) connections->End(leaversOf(*run, visits, Tcp));
}

std::vector<Leaver> LiveCore::leaversOf(const Run& run, const std::vector<Visit>& visits,
                                        unsigned transports) {
  std::vector<Leaver> leavers;
  for (const Visit& visit : visits)
    for (Leaver& leaver : run.Served->VisitsOf(run.Names->Of(visit.Email), visit.Address)) {
      leaver.Door.Transports &= transports;
      if (leaver.Door.Transports != 0) leavers.push_back(std::move(leaver));
    }
  return leavers;
}

void LiveCore::TakeOver(Run& run) {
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
