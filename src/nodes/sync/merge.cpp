/*
 * Brings the database, the core and the pages up to date with what a node has reported. Merger
 * makes a plan outside of any write, and makes it anew after clearing up renewals and renames,
 * which change the rows that it rests on. Within a write it checks that the plan still holds and
 * has Application carry it out. Caches, the core, the notes on pushes and the online lists follow
 * only once the write is over. The plan links the two: Application amends its lists, and the later
 * steps read them.
 */
#include "nodes/sync/merge.h"

#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "changes/traffic/lifecycle.h"
#include "core/template/template.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "model/clients/emails_of.h"
#include "model/clients/rules.h"
#include "model/inbounds/tags.h"
#include "store/clients/deletion.h"
#include "store/directory/rows.h"
#include "store/inbounds/earlier.h"
#include "store/inbounds/host_groups.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/pending.h"
#include "store/nodes/seen.h"
#include "store/traffic/counters.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/rows.h"

namespace nodes {
namespace {

using Tree = core::OnlineClients::Tree;

// The kind of failure in insert whose text is a complete warning by itself. adopt puts the tag and
// a few words before the text of any other.
constexpr ErrorKind TagTaken;
constexpr UnixMs memory = 600'000;  // how long a difference that comes back counts as the same

// Carries out a plan within one write. A step that fails alone is logged and rolled back, and comes again
// with the next report.
class Application {
 public:
  Application(store::Write& write, const Merger::Sources& sources, const MergeContext& context,
              const runtime::TrafficSnapshot& report, MergePlan& plan)
      : write_(write), sources_(sources), context_(context), report_(report), plan_(plan) {}

  // Whether clients of this panel's own inbounds were enabled or disabled.
  bool SwitchesHere() const { return switchesHere_; }

  // Whether rules of this panel's core are gone, as their inbounds are.
  bool RemovesRules() const { return removesRules_; }

  // A step under TRY that fails ends the whole write. adopt, insertHosts, takeEntries and
  // takeAlong return nothing, as they have savepoints of their own and let the others go on.
  Result<void> Run() {
    for (const Inbound& inbound : plan_.Inbounds) TRY(store::SaveReportedInbound(write_, inbound));
    for (const EntriesPlan& adoption : plan_.NewInbounds) adopt(adoption);
    TRY(removeVanished());
    TRY(updateClients());
    for (const EntriesPlan& entries : plan_.Entries) takeEntries(entries);
    // Whoever gets the name of somebody whom the directory has refused pays for nothing that he had used.
    TRY(store::DelStatsOfStrangers(write_, EmailsOf(plan_.Clients.New)));
    // Comes after adopt and takeEntries, which fill common_ with the clients whose entries they
    // could store.
    TRY(changeClients());
    // Forgetting comes before saving, so an inbound in both lists stays known. Seen may be saved
    // only now, as adopt has added to it and takeEntries has taken out the inbounds that failed.
    for (const std::int64_t id : plan_.Unseen) TRY(store::ForgetSeenInbound(write_, id));
    TRY(store::SaveSeenInbounds(write_, plan_.Seen));
    // Needs the complete left_, to which both removeVanished and takeEntries add.
    TRY(store::MarkSyncOrphans(write_, left_));
    return plan_.Unpushed.empty() ? Result<void>() : markDirty();
  }

 private:
  void adopt(const EntriesPlan& adoption);
  Result<Inbound> insert(const EntriesPlan& adoption);
  Result<void> insertClients(const EntriesPlan& adoption, const Inbound& inbound);
  void insertHosts(const Inbound& there, const Inbound& inbound);
  Result<void> removeVanished();
  Result<void> updateClients();
  void takeEntries(const EntriesPlan& entries);
  Result<void> changeClients();
  void takeAlong(const changes::ClientValues& client, std::set<std::string>& leftGroups);
  Result<void> markDirty();

  store::Write& write_;
  const Merger::Sources& sources_;
  const MergeContext& context_;
  const runtime::TrafficSnapshot& report_;
  // Not const, as Run amends it: adopt adds to Seen, Pushed and Unpushed, and takeEntries removes
  // from Pushed and Seen what it couldn't store. The caller reads these lists after the write.
  MergePlan& plan_;
  std::vector<std::string> left_;  // the clients that have left an inbound
  std::vector<changes::ClientValues> common_;  // of the entries that are stored
  bool switchesHere_ = false;
  bool removesRules_ = false;
};

void Application::adopt(const EntriesPlan& adoption) {
  const Inbound& there = *adoption.Inbound->There;
  std::optional<Inbound> inbound;
  // A savepoint takes back rows, but not what is in memory. So common_ and the lists of the plan
  // are touched only once it has succeeded.
  const Result<void> done = db::Savepoint(write_, [&]() -> Result<void> {
    inbound = TRY(insert(adoption));
    return {};
  });
  if (done) {
    common_.insert(common_.end(), adoption.Common.begin(), adoption.Common.end());
    // Has a savepoint of its own: if the hosts fail, the inbound stays adopted without them.
    insertHosts(there, *inbound);
    plan_.Seen.push_back(AsSeen(context_.NodeId, there, *inbound));
    // If both settings are equal, the node has this form already, and it counts as pushed under
    // the tag that the node uses. If planning has changed them, the node lacks something, and the
    // id in Unpushed makes Run mark it dirty. The move must come last, as the lines above still
    // read the inbound.
    if (inbound->Settings == there.Settings) plan_.Pushed.push_back({*std::move(inbound), there.Tag});
    else plan_.Unpushed.push_back(inbound->Id);
    return;
  }
  const std::string& reason = done.error().Text;
  context_.WarnOnce(done.error().Is(TagTaken)
                        ? reason
                        : fmt::format("setRemoteTraffic: create central inbound for tag {} failed: {}",
                                      Quoted(there.Tag), reason));
}

Result<Inbound> Application::insert(const EntriesPlan& adoption) {
  const Inbound& there = *adoption.Inbound->There;
  Inbound form = there;
  // The id counts in the node's database only. The inbound gets its own here, which is why the
  // steps after the insert use the returned one and not this form.
  form.Id = 0;
  form.Up = store::ClampCounter(there.Up);
  form.Down = store::ClampCounter(there.Down);
  // An index of 0 becomes 1, while one of 5 stays 5.
  form.SubSortIndex = there.SubSortIndex ? there.SubSortIndex : 1;
  form.TrafficResetDay = NormalizeTrafficResetDay(there.TrafficResetDay);
  form.Settings = {adoption.Inbound->Settings->Text()};
  form.OriginNodeGuid = plan_.Here.OriginOf(there);
  // When it vanishes, the rules that name it are removed. Those for the core's API must stay.
  const std::string prefix = NodeTagPrefix(context_.NodeId);
  // With node 3 and a rule here that names in-443, the node's in-443 is stored as n3-in-443. A tag
  // that begins with n3- already is left as it is, so the prefix is never doubled.
  if (!form.Tag.starts_with(prefix) && TRY(core::NamesInbound(write_, sources_.Settings, form.Tag)))
    form.Tag = prefix + form.Tag;
  // An empty result means that the tag is taken. TRY passes on the other failures, which thus
  // don't get the kind TagTaken.
  auto inbound = TRY(store::InsertReportedInbound(write_, context_.NodeId, form));
  if (!inbound)
    return FailAs(TagTaken,
                  "setRemoteTraffic: tag {} from node {} collides with an existing inbound even after the "
                  "n{}- prefix — "
                  "skipping (rename one side to remove the duplicate)",
                  Quoted(there.Tag), context_.NodeId, context_.NodeId);
  TRY(insertClients(adoption, *inbound));
  return *std::move(inbound);
}

// The clients of a new inbound bring what they have used on the node.
Result<void> Application::insertClients(const EntriesPlan& adoption, const Inbound& inbound) {
  std::vector<ClientTraffic> rows;
  std::vector<NodeClientTraffic> seen;
  // Only clients whom the delta adds or changes join. Anyone else whom the node reports on this
  // inbound gets neither a row nor a seen counter here.
  const std::unordered_set<std::string> joining(adoption.Delta.Changed.begin(), adoption.Delta.Changed.end());
  for (const ReportedClient& client : plan_.There.Clients) {
    // Compares pointers to the rows of one plan, so it doesn't matter which tag the inbound gets
    // here.
    if (!std::ranges::count(client.Inbounds, adoption.Inbound) || !joining.contains(client.Row.Email))
      continue;
    rows.emplace_back(client.Row).InboundId = inbound.Id;
    // The same counters are stored twice: in his row as what he has used, and here as what this
    // node has told of him. Email is his name on the node, which may differ from the one in his
    // row. A client who isn't known here yet has the ClientId 0.
    seen.push_back({.NodeId = context_.NodeId,
                    .Email = client.EmailThere,
                    .ClientId = client.Known ? client.Known->Row.ClientId : 0,
                    .RowId = client.Row.Id,
                    .Up = client.Row.Up,
                    .Down = client.Row.Down,
                    .ResetCount = client.Row.ResetCount});
  }
  TRY(store::InsertReportedClients(write_, rows));
  TRY(store::SaveNodeClients(write_, seen));
  return sources_.Tables.ApplyInboundClientDelta(write_, inbound.Id, *adoption.Inbound->Settings,
                                                 adoption.Delta);
}

void Application::insertHosts(const Inbound& there, const Inbound& inbound) {
  const Result<void> done = db::Savepoint(write_, [&]() -> Result<void> {
    // The report's host groups name inbounds by the node's ids, so there.Id finds them and
    // inbound.Id is what gets stored.
    TRY(store::InsertHosts(write_, AdoptedHostRows(report_.HostGroups, there.Id, inbound.Id)));
    return {};
  });
  if (!done)
    logger::Warning("setRemoteTraffic: adopt host rows for tag {} failed: {}", Quoted(inbound.Tag),
                    done.error().Text);
}

Result<void> Application::removeVanished() {
  for (const Inbound& inbound : plan_.VanishedInbounds) {
    // Must be read before the inbound is deleted, as nobody is attached to it afterwards.
    for (std::string& email : TRY(store::AttachedEmails(write_, inbound.Id)))
      left_.push_back(std::move(email));
    TRY(store::DeleteInbound(write_, inbound.Id));
    // With |= the call is made for every vanished inbound. A || would skip it, and leave rules
    // behind, once one inbound has returned true.
    removesRules_ |= TRY(core::RemoveInboundTagReferences(write_, sources_.Settings, inbound.Tag));
  }
  return {};
}

Result<void> Application::updateClients() {
  const ClientsPlan& clients = plan_.Clients;
  TRY(store::AddReportedTraffic(write_, clients.Grown));
  TRY(store::EndReportedClients(write_, clients.Limited));
  TRY(store::TakeReportedRenewals(write_, clients.Renewed));
  TRY(store::InsertReportedClients(write_, clients.New));
  // In these steps, removal precedes addition: Gone before Seen, and Void before Unreset. A client
  // in both lists of a pair thus keeps the new entry, which the other order would delete.
  TRY(store::ForgetNodeClients(write_, clients.Gone));
  TRY(store::RemoveNodeResets(write_, clients.Void));
  TRY(store::QueueResetsOnNode(write_, context_.NodeId, clients.Unreset));
  return store::SaveNodeClients(write_, clients.Seen);
}

void Application::takeEntries(const EntriesPlan& entries) {
  const std::int64_t id = entries.Inbound->Id;
  // The settings, the client tables, the emptied values and the group baselines change together or
  // not at all. Otherwise the tables could list other clients than the settings do.
  const Result<void> done = db::Savepoint(write_, [&]() -> Result<void> {
    const SettingsDocument& settings = *entries.Inbound->Settings;
    TRY(store::SetInboundSettings(write_, id, settings.Text()));
    TRY(sources_.Tables.ApplyInboundClientDelta(write_, id, settings, entries.Delta));
    // Each email in Emptied must have an entry in these settings, from which his values are read.
    for (const std::string& email : entries.Emptied)
      TRY(store::StoreEmptiedValues(write_, TRY(FromJson<Client>(*settings.FindClient(email)))));
    return store::AdjustGroupBaselinesForLeftMembers(write_, entries.LeftGroups);
  });
  if (done) {
    left_.insert(left_.end(), entries.Delta.Removed.begin(), entries.Delta.Removed.end());
    common_.insert(common_.end(), entries.Common.begin(), entries.Common.end());
    return;
  }
  context_.WarnOnce(fmt::format("setRemoteTraffic: sync clients for tag {} failed: {}",
                                Quoted(entries.Inbound->Here->Tag), done.error().Text));
  // The stored inbound is as before, so it must count neither as pushed nor as seen in its new
  // form. What was seen earlier stays on record, and the next report is compared with that.
  std::erase_if(plan_.Pushed, [&](const PushedInbound& pushed) { return pushed.Inbound.Id == id; });
  std::erase_if(plan_.Seen, [&](const SeenInbound& seen) { return seen.InboundId == id; });
}

// Clients are changed wherever they are, also on the inbounds of other panels.
Result<void> Application::changeClients() {
  if (plan_.Clients.Started.empty() && plan_.States.empty() && common_.empty() && plan_.Left.empty())
    return {};
  // All three calls below collect their edits in this batch, which is stored at the end.
  changes::TrafficBatch batch;
  TRY(changes::StartDelayedClients(write_, plan_.Clients.Started, batch));
  TRY(changes::SetClientStates(write_, plan_.States, batch));
  std::set<std::string> leftGroups;
  // Must run before the two calls that follow: it fills leftGroups for the first and adds to
  // common_ for the second.
  for (const changes::ClientValues& client : plan_.Left) takeAlong(client, leftGroups);
  TRY(store::AdjustGroupBaselinesForLeftMembers(write_, leftGroups));
  TRY(changes::SetClientValues(write_, common_, batch));
  // An inbound without a node id belongs to this panel, so its core has to learn of the switched
  // clients.
  switchesHere_ = std::ranges::any_of(batch.Inbounds, [](const auto& edited) {
    return !edited.second.Inbound.NodeID && edited.second.SwitchesClients();
  });
  return batch.Store(write_);
}

// Stores the values in the directory, too: no entry tells it of them, as the client has left the node's
// inbound here.
void Application::takeAlong(const changes::ClientValues& client, std::set<std::string>& leftGroups) {
  const Result<void> done = db::Savepoint(write_, [&]() -> Result<void> {
    const ClientRecord stored = TRY(store::GetRecordByEmail(write_, client.Email));
    // As JSON, the stored client can be overlaid member by member, and what client.Members doesn't
    // name stays as it is. If the result can't be read as a Client, he is rolled back and keeps
    // his old values.
    json::object form = TRY(ParseJsonObject(ToJson(ToClient(stored)).Text));
    for (const auto& [key, value] : client.Members) form[key] = value;
    const Client next = TRY(FromJson<Client>(form));
    TRY(store::UpdateClientStat(write_, client.Email, next));
    ClientRecord row = ToRecord(next);
    // The row is made from a Client, so these three are carried over from the stored record. The
    // id makes the save hit that record.
    row.Id = stored.Id;
    row.LimitHwid = stored.LimitHwid;
    row.SyncOrphanedAt = stored.SyncOrphanedAt;
    // Starts from the stored dates, so that those of values that didn't come along aren't lost.
    ValueDates dates = DatesOf(stored);
    dates.TakeLater(client.Dates);
    SetDates(row, dates);
    TRY(store::SaveClientRecord(write_, row));
    // It is the group he leaves that needs adjusting. It is noted only after the record is saved,
    // so a client who fails before that leaves no trace in the set.
    if (row.Group != stored.Group) leftGroups.insert(stored.Group);
    return {};
  });
  if (done) common_.push_back(client);
  else
    logger::Warning("setRemoteTraffic: {} keeps the values from before he left node {}: {}", client.Email,
                    plan_.Here.Node.Name, done.error().Text);
}

Result<void> Application::markDirty() {
  // Such a node is waiting for a push already.
  if (plan_.Here.Node.ConfigDirty) return {};
  logger::Info("setRemoteTraffic: node {} lifecycle lift; marking dirty for re-push", context_.NodeId);
  return store::MarkNodeDirty(write_, context_.NodeId);
}

// Joins the lists whose keys become equal.
Tree renameKeys(const Tree& tree, const std::function<std::string(const std::string&)>& nameOf) {
  // If g1 and k are both named k, {g1: [ann], k: [ann, bob]} becomes {k: [ann, bob]}. Empty names
  // are dropped, and a key without any names is missing in the result.
  std::map<std::string, std::unordered_set<std::string>> known;
  Tree renamed;
  for (const auto& [guid, names] : tree) {
    const std::string key = nameOf(guid);
    for (const std::string& name : names)
      if (!name.empty() && known[key].insert(name).second) renamed[key].push_back(name);
  }
  return renamed;
}

}  // namespace

// If planning or the write fails, this returns before the warnings, the notes and the online lists
// are touched, and they stay as the previous merge has left them.
Result<Merger::Outcome> Merger::SetRemoteTraffic(runtime::Remote& node,
                                                 const runtime::TrafficSnapshot& report,
                                                 const PushState& pushed) {
  const std::int64_t nodeId = node.Node().Id;
  // A set, as planning may run several times in one merge and give the same warning each time.
  std::set<std::string> warnings;
  // Returns a copy, so that mutex_ isn't held while the plan is made.
  const auto corrected = [&] {
    const LockGuard lock(mutex_);
    return corrected_[nodeId];
  }();
  const std::string ownGuid = TRY(sources_.Settings.GetPanelGuid());
  const Present present = clock_();
  const MergeContext context{.NodeId = nodeId,
                             .OwnGuid = ownGuid,
                             .Now = present.Now,
                             .Latest = present.Latest,
                             .Reconciled = pushed.Reconciled ? &*pushed.Reconciled : nullptr,
                             .ReconciledAt = pushed.DirtyAt,
                             .Corrected = corrected,
                             .Tombstones = sources_.Tombstones,
                             .WarnOnce = [&](auto& warning) { warnings.insert(warning); }};
  MergePlan plan = TRY(PlanMerge(sources_.Database, context, report));
  if (makeUpForRenewals(plan)) plan = TRY(PlanMerge(sources_.Database, context, report));
  if (!plan.People.Renamed.empty()) {
    const LockGuard lock(renames_);  // another node may have told of the same ones
    // Clients whom another merge has renamed before the lock was taken are gone from this plan, so
    // they aren't renamed twice. After renaming, the plan names old emails and must be made once
    // more.
    plan = TRY(PlanMerge(sources_.Database, context, report));
    if (followRenames(plan)) plan = TRY(PlanMerge(sources_.Database, context, report));
  }
  Outcome outcome;
  bool switchesHere = false, removesRules = false;
  // Comparing a large report may take a second, for which nobody could change anything.
  for (int spareAttempts = 2; !plan.IsEmpty() && !outcome.HasChanged; --spareAttempts) {
    // In the first two attempts, an outdated plan ends the write with nothing stored and is made
    // again outside. In the third, spareAttempts is 0, and the plan is made within the write,
    // where it can't become outdated. So there are at most three writes.
    TRY(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
      const bool isCurrent = TRY(IsCurrent(write, plan));
      write.MustLast = false;
      if (!isCurrent && spareAttempts > 0) return {};
      if (!isCurrent) plan = TRY(PlanMerge(write, context, report));
      // Asked only here, as the plan may have been replaced one line above. An attempt that gives
      // up leaves it false.
      write.MustLast = !plan.OnlyCounts();
      Application application(write, sources_, context, report, plan);
      TRY(application.Run());
      if (plan.IsVisible) TRY(noteChanges(write, plan));
      switchesHere = application.SwitchesHere();
      removesRules = application.RemovesRules();
      outcome.HasChanged = true;
      return {};
    }));
    if (!outcome.HasChanged) plan = TRY(PlanMerge(sources_.Database, context, report));
  }
  log(nodeId, std::move(warnings));
  // Caches are dropped after the write, as a reader could otherwise fill them again with the rows
  // from before it.
  for (const EntriesPlan& entries : plan.Entries) hooks_.InvalidateSubClients(entries.Inbound->Id);
  if (plan.IsVisible) hooks_.InvalidateSubData();
  if (switchesHere) hooks_.CoreMayLack("clients who were switched at a node", changes::Haste::AtOnce);
  if (removesRules) hooks_.CoreMayLack("rules without the inbounds of a node", changes::Haste::Soon);
  noteDifferences(nodeId, std::move(plan.Differences));
  notePushes(node, plan);
  // Also runs if the plan was empty, as clients come and go online without anything to store.
  showOnline(plan, report);
  outcome.IsVisible = plan.IsVisible;
  return outcome;
}

// Clients keep what they have used, their quota and their other inbounds. One that can't be renamed, because
// another client here has the email, is taken for a new one. Returns whether any was renamed.
bool Merger::followRenames(const MergePlan& plan) {
  bool isAny = false;
  std::map<std::string, NameThere> left = plan.People.Renamed;
  while (!left.empty()) {
    // A client can take his new name only if nobody who is still to be renamed has it. If Ann
    // becomes Bob and Bob becomes Carl, Bob goes first.
    const auto isFree = [&](const auto& client) { return !left.contains(client.second.Email); };
    auto client = std::ranges::find_if(left, isFree);
    if (client == left.end()) {  // they have swapped their names
      // If a becomes b and b becomes a, neither is free. So a is first renamed to b with a random
      // ending, then b to a, and at last the one in between to b. The ending keeps the name in
      // between from meeting that of another client.
      client = left.begin();
      const std::string between = fmt::format("{}-{}", client->second.Email, RandomLowerText(8));
      left[between] = client->second;
      client->second.Email = between;
    }
    // A copy, as the entry is erased before its names are used.
    const auto [email, next] = *client;
    left.erase(client);
    const auto renamed = sources_.Rename(email, next.Email, next.DecidedAt);
    if (!renamed)
      logger::Debug("node {}: renaming {} to {} failed: {}", plan.Here.Node.Name, email, next.Email,
                    renamed.error().Text);
    isAny |= renamed.has_value();
  }
  return isAny;
}

// The node has renewed Ann, and then its operator has extended her. She is to have both, so if this panel has
// yet to renew her, it does so before the terms are compared. Returns whether there may have been such
// clients.
bool Merger::makeUpForRenewals(const MergePlan& plan) const {
  if (plan.LacksRenewals) hooks_.EnforceLimits();
  return plan.LacksRenewals;
}

// Notes whom the node has cut off by changing its inbounds.
Result<void> Merger::noteChanges(store::Write& write, const MergePlan& plan) const {
  for (const Inbound& before : plan.Here.Inbounds) {
    // Skips inbounds that this merge hasn't settled, such as one whose entries failed in
    // takeEntries.
    if (!std::ranges::count(plan.Seen, before.Id, &SeenInbound::InboundId)) continue;
    // Read within the same write, so it has the form after the merge, while `before` is the one
    // that was planned with.
    const Inbound now = TRY(store::GetInbound(write, before.Id));
    TRY(store::NoteChange(write, before, now, hooks_.ToldOf));
  }
  return {};
}

void Merger::noteDifferences(std::int64_t nodeId, std::vector<std::string> differences) {
  const UnixMs now = clock_().Now;
  const LockGuard lock(mutex_);
  auto& corrected = corrected_[nodeId];
  // A difference noted at 1,000,000 is still there at 1,600,000 and goes at 1,600,001. One that is
  // found again gets a new time below, so it stays for as long as it keeps coming.
  std::erase_if(corrected, [&](const auto& difference) { return now - difference.second > memory; });
  for (std::string& difference : differences) corrected[std::move(difference)] = now;
}

void Merger::notePushes(runtime::Remote& node, const MergePlan& plan) {
  // Must follow the write, in which Application may still change both lists.
  for (const std::int64_t id : plan.Unpushed) node.ForgetPushed(id);
  for (const auto& [inbound, tag] : plan.Pushed)
    node.NotePushed(inbound, tag);  // without fallbacks that the node lacks
}

void Merger::showOnline(const MergePlan& plan, const runtime::TrafficSnapshot& report) {
  const Node& node = plan.Here.Node;
  const std::string& nodeKey = plan.Here.NodeKey;
  // A node's own guid is replaced by the key that this panel has for it. Guids of panels behind it
  // stay.
  const auto keyOf = [&](const std::string& guid) { return guid == node.Guid ? nodeKey : guid; };
  Tree online = report.OnlineTree;
  // A report may have just a plain list of emails. It then counts as the node's own, and
  // renameKeys puts it under the node's key.
  if (online.empty() && !report.OnlineEmails.empty()) online[node.Guid] = report.OnlineEmails;
  sources_.Online.SetNodeOnlineTree(node.Id, renameKeys(online, keyOf));

  std::unordered_map<std::string, std::string> tags;
  std::unordered_set<std::string> origins;
  for (const InboundRow& inbound : plan.There.Inbounds) {
    if (!inbound.Here) continue;
    const std::string& origin = inbound.There->OriginNodeGuid;
    tags[inbound.There->Tag] = inbound.Here->Tag;
    origins.insert(origin.empty() ? nodeKey : keyOf(origin));
  }
  Tree active = report.ActiveInboundTree;
  // Tags become those stored here, while unmatched ones stay as reported. This comes before
  // renameKeys, which then also joins tags that have become equal.
  for (auto& [guid, names] : active)
    for (std::string& tag : names)
      if (const auto known = tags.find(tag); known != tags.end()) tag = known->second;
  active = renameKeys(active, keyOf);
  // Keeps only panels from which at least one matched inbound comes.
  std::erase_if(active, [&](const auto& panel) { return !origins.contains(panel.first); });
  sources_.Online.SetNodeActiveInboundTree(node.Id, std::move(active));
}

Result<bool> Merger::SnapshotHasUnadoptedInbounds(std::int64_t nodeId,
                                                  const runtime::TrafficSnapshot& snapshot) {
  const auto seen = TRY(store::SeenTags(sources_.Database, nodeId));
  return std::ranges::any_of(snapshot.Inbounds,
                             [&](const Inbound& inbound) { return !seen.contains(inbound.Id); });
}

// What was logged after the previous merge isn't logged again.
void Merger::log(std::int64_t nodeId, std::set<std::string> warnings) {
  const LockGuard lock(mutex_);
  std::set<std::string>& known = warnings_[nodeId];
  for (const std::string& warning : warnings)
    if (!known.contains(warning)) logger::Warning("{}", warning);
  // Replaced, not added to: a warning that is missing in one merge is logged again when it
  // returns.
  known = std::move(warnings);
}

}  // namespace nodes
