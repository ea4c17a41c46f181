#include "nodes/sync/plan.h"

#include <ranges>

#include "base/json/copy_fields.h"
#include "base/json/json_members.h"
#include "base/maps.h"
#include "base/text/text.h"
#include "base/time/time.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
#include "model/inbounds/pushed_fields.h"
#include "model/inbounds/tags.h"
#include "nodes/selection.h"
#include "nodes/sync/entries.h"
#include "nodes/sync/pairs.h"
#include "nodes/sync/plan_clients.h"
#include "nodes/sync/plan_entries.h"
#include "nodes/sync/plan_terms.h"
#include "nodes/sync/sub_ids.h"
#include "store/directory/commit.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/nodes/rows.h"
#include "store/traffic/counters.h"

namespace nodes {
namespace {

constexpr std::chrono::seconds resetDelay(30);  // how long a node may take to apply the reset of an inbound

bool isSame(const Field& field, const Inbound& a, const Inbound& b) {
  const Member other = field.Of(&b);
  return std::visit([&](auto* value) { return *value == *std::get<decltype(value)>(other); }, field.Of(&a));
}

bool isPushedAlike(const Inbound& a, const Inbound& b) {
  return std::ranges::all_of(PushedInboundFields(), [&](const Field& field) { return isSame(field, a, b); });
}

std::string withoutKeys(std::string form, const std::set<std::string_view>& keys) {
  auto members = keys.empty() ? Fail("all are known") : ParseJsonObject(form);
  if (!members) return form;
  for (const std::string_view key : keys) members->erase(key);
  return CompactJson(*members);
}

bool isSame(const Inbound& a, const Inbound& b) {
  return isPushedAlike(a, b) && a.Up == b.Up && a.Down == b.Down && a.OriginNodeGuid == b.OriginNodeGuid &&
         a.LastTrafficResetTime == b.LastTrafficResetTime && a.Certificates == b.Certificates;
}

// Makes the plan in the order of Make, as each step stands on those before it. When `judge` has seen all
// reported inbounds, each is in one of these states:
//
//   open       it is stored here, and what the node says of it is taken over
//   closed     it is stored here, but only its counters are of use: the node may lack changes of this panel,
//              has lost its clients, or tells nonsense
//   new        it was never here, and is taken over as a whole; it waits while the node may lack changes
//   deleted    it was deleted here, and the node must hear of that again
//   elsewhere  this panel has it from another panel, which charges its clients
//
// Nothing is written. `plan_` never moves before the end, as its parts refer to each other.
class InboundPlanner {
 public:
  InboundPlanner(db::Handle& handle, const MergeContext& context, const runtime::TrafficSnapshot& report,
                 MergePlan plan)
      : handle_(handle),
        context_(context),
        report_(report),
        plan_(std::move(plan)),
        entries_(context, view_, plan_) {}

  Result<MergePlan> Make();

 private:
  Result<void> findPairs();
  Result<void> findPeople();
  Result<void> keepSubIdsApart();
  Result<void> readOthers();
  bool hasJustLeft(const ReportedClient& client, const ClientRecord& record);
  bool wasHere(const std::string& email) const;
  void chooseNames();
  Result<void> findNewcomers();
  void findMoved();
  bool isSettled(std::int64_t inboundId, const std::string& email) const;
  void judge(InboundRow& row);
  void open(InboundRow& row);
  bool isEmptied(const InboundRow& row) const;
  bool isHadElsewhere(const Inbound& reported) const;
  void noteOtherCounts(const InboundRow& row);
  bool rebase(InboundRow& row) const;
  void keepSwitch(const InboundRow& row, SeenInbound& next) const;
  void noteSeen(const InboundRow& row, const std::set<std::string_view>& unknown);

  Result<void> planInbound(InboundRow& row);
  void takeCounters(const Inbound& there, Inbound& next) const;
  std::set<std::string_view> findUnknown(const InboundRow& row) const;
  void takeFields(const InboundRow& row, const std::set<std::string_view>& unknown, Inbound& next);
  void planVanished();
  void forgetLost(const Selection& selection);
  void planRecovery(const Selection& selection);

  db::Handle& handle_;
  const MergeContext& context_;
  const runtime::TrafficSnapshot& report_;
  MergePlan plan_;
  StoredNode& here_ = plan_.Here;
  std::vector<InboundRow>& rows_ = plan_.There.Inbounds;
  EntriesPlanner entries_;
  ClientsView view_;
  std::optional<std::vector<SettingsDocument>> seen_;  // see SettingsSeen; parsed if somebody has just left
  std::unordered_set<std::string> successors_;  // who may have the names of clients who were deleted there
  std::map<std::int64_t, std::unordered_map<std::string, UnixMs>> moved_;  // when, by inbound id and email
};

Result<MergePlan> InboundPlanner::Make() {
  // What the node has refused stays pending. It mustn't keep the rest of the node out of step.
  const Node& node = here_.Node;
  const bool isSettled =
      context_.Reconciled && !context_.Reconciled->IsOvertaken && context_.ReconciledAt == node.ConfigDirtyAt;
  view_.MayBeBehind = node.ConfigDirty && !isSettled;
  view_.MayKnowMore = report_.MayKnowMore;
  TRY(findPairs());
  TRY(findPeople());
  for (InboundRow& row : rows_) judge(row);
  plan_.Clients = PlanClients(context_, report_, view_, plan_);
  plan_.States.insert(plan_.States.end(), plan_.Clients.Admitted.begin(), plan_.Clients.Admitted.end());
  for (InboundRow& row : rows_)
    if (row.Here) TRY(planInbound(row));
  for (EntriesPlan& adoption : plan_.NewInbounds) entries_.PlanAdoption(adoption);
  planVanished();
  plan_.IsVisible |= !plan_.NewInbounds.empty() || !plan_.VanishedInbounds.empty() || !plan_.Entries.empty();
  return std::move(plan_);
}

// Decides what the report of an inbound is good for.
void InboundPlanner::judge(InboundRow& row) {
  const std::string& tag = row.There->Tag;
  if (!row.Settings)
    context_.WarnOnce(
        fmt::format("setRemoteTraffic: parse clients for tag {} failed: {}", Quoted(tag), row.Problem));
  const bool isUsable = row.Settings && !context_.IsPending(row.Id);
  if (row.Here && isUsable) open(row);
  if (row.Here) return;
  if (isHadElsewhere(*row.There)) return noteOtherCounts(row);
  if (row.Id) return plan_.Unpushed.push_back(row.Id);  // its deletion hasn't reached the node
  if (!isUsable || view_.MayBeBehind) return;
  TakeTerms(context_, row, plan_);
  plan_.NewInbounds.push_back({.Inbound = &row});
}

// If the node may lack changes of this panel, the inbound is of use only beside what the node had before
// them.
void InboundPlanner::open(InboundRow& row) {
  row.IsBehind = row.Settings->IsChanged();
  const bool isComparable = !view_.MayBeBehind || (row.Seen && !row.Seen->Settings.empty());
  if (isEmptied(row) || !isComparable) return;
  TakeTerms(context_, row, plan_);
  entries_.MergeValues(row);
  row.IsOpen = !view_.MayBeBehind || rebase(row);
}

// Finds what is stored here of each reported inbound.
Result<void> InboundPlanner::findPairs() {
  std::vector<InboundPlace> here, there;
  const auto placeOf = [](const Inbound& inbound, std::optional<std::string> origin) {
    return InboundPlace{.Id = inbound.Id,
                        .Tag = inbound.Tag,
                        .Listen = inbound.Listen,
                        .Protocol = inbound.Protocol,
                        .Port = inbound.Port,
                        .Origin = std::move(origin)};
  };
  for (const Inbound& inbound : here_.Inbounds) {
    const bool isNew = inbound.OriginNodeGuid.empty();
    const bool isThere = !view_.MayBeBehind && !context_.IsPending(inbound.Id);
    here.push_back(placeOf(inbound, !isNew    ? std::optional(inbound.OriginNodeGuid)
                                    : isThere ? std::optional(here_.NodeKey)
                                              : std::nullopt));
  }
  for (const InboundRow& row : rows_) there.push_back(placeOf(*row.There, here_.OriginOf(*row.There)));
  const Pairs pairs = FindPairs(context_.NodeId, here_.Seen, here, there);
  for (const auto& [id, index] : pairs.Unclear)
    return Fail("setRemoteTraffic: inbound {} has ambiguous compatible central aliases",
                Quoted(there[index].Tag));
  for (std::size_t i = 0; i < rows_.size(); ++i) {
    rows_[i].Id = pairs.Here[i];
    const auto stored = std::ranges::find(here_.Inbounds, rows_[i].Id, &Inbound::Id);
    if (stored != here_.Inbounds.end()) rows_[i].Here = &*stored;
    const auto seen = std::ranges::find(here_.Seen, rows_[i].Id, &SeenInbound::InboundId);
    if (seen != here_.Seen.end()) rows_[i].Seen = &*seen;
  }
  return {};
}

Result<void> InboundPlanner::findPeople() {
  plan_.People = FindPeople(here_, plan_.There);
  std::vector<std::string> emails;
  for (const ReportedClient& client : plan_.There.Clients) emails.push_back(client.Row.Email);
  TRY(here_.ReadRows(handle_, std::move(emails)));
  TRY(readOthers());
  TRY(keepSubIdsApart());
  chooseNames();
  TRY(findNewcomers());
  findMoved();
  return {};
}

Result<void> InboundPlanner::keepSubIdsApart() {
  std::vector<InboundRow*> inbounds;
  for (InboundRow& row : rows_)
    if (row.Settings && (row.Here || !isHadElsewhere(*row.There))) inbounds.push_back(&row);
  const auto changed = TRY(KeepSubIdsApart(handle_, here_, inbounds));
  if (!changed.empty())
    context_.WarnOnce(fmt::format(
        "setRemoteTraffic: node {} reports {} clients with subscription ids of others, such as {}; they get "
        "ids of their own",
        context_.NodeId, changed.size(), Quoted(*changed.begin())));
  return {};
}

// Reads the clients whom the node has on inbounds where they aren't here. If they aren't on the node at all,
// another master may have put them there. But a hacked node may also make them up, or report those who have
// left it, so it has to know their keys of today.
Result<void> InboundPlanner::readOthers() {
  std::vector<std::string> emails = KeysOf(plan_.People.Renamed);
  std::unordered_map<std::string, const ReportedClient*> strangers;
  for (const ReportedClient& client : plan_.There.Clients)
    if (!here_.HasClient(client.Row.Email)) strangers.emplace(client.Row.Email, &client);
  std::ranges::copy(KeysOf(strangers), std::back_inserter(emails));
  for (const InboundRow& row : rows_) {
    if (!row.Settings) continue;
    for (const json::value& entry : row.Settings->Entries())
      if (std::string email = Trim(EmailOf(entry)); !here_.IsOn(row.Id, email))
        emails.push_back(std::move(email));
  }
  for (const auto& [email, record] : TRY(store::ClientRecordsByEmail(handle_, emails))) {
    here_.Others[email] = ParseJsonObject(ToJson(ToClient(record)).Text).value_or(json::object());
    if (here_.HasClient(email)) continue;
    const bool isProved = std::ranges::any_of(rows_, [&](const InboundRow& row) {
      return row.Settings && store::HasSameClient(*row.Settings, email, record, report_.IsForOlderCopy);
    });
    here_.HasProof |= isProved;
    const ReportedClient* stranger = ValueIn(strangers, email).value_or(nullptr);
    if (isProved || (stranger && hasJustLeft(*stranger, record))) continue;
    if (record.SyncOrphanedAt && stranger && wasHere(email)) successors_.insert(email);
    else here_.Foreign.insert(email);
  }
  return {};
}

// Whether this panel took him off the node a moment ago, and he has got no new keys since. He still pays for
// what he has used there.
bool InboundPlanner::hasJustLeft(const ReportedClient& client, const ClientRecord& record) {
  if (!client.Known || client.Known->Row.Moved.empty()) return false;
  const auto lists = [&](const InboundRow& row) { return row.FindEntry(client.Row.Email) != nullptr; };
  if (std::ranges::any_of(rows_, lists)) return false;
  const std::string& moved = client.Known->Row.Moved;
  const UnixMs leftAt = ParseInteger(moved.substr(moved.rfind('/') + 1)).value_or(0);
  const ValueDates dates = DatesOf(record);
  const auto isNewer = [&](const SharedCredential& one) { return dates.Of(one.Key) > leftAt; };
  if (std::ranges::any_of(SharedCredentials, isNewer)) return false;
  if (!client.Known->Row.RowId) return true;  // he had joined it only a moment before
  if (!seen_) {
    seen_.emplace();
    for (const InboundRow& row : rows_) seen_->push_back(SettingsSeen(row, plan_));
  }
  return std::ranges::any_of(*seen_, [&](const SettingsDocument& seen) {
    return store::HasSameClient(seen, record.Email, record, false);
  });
}

// Whether a client who is on no inbound any more was made on one of the node's.
bool InboundPlanner::wasHere(const std::string& email) const {
  const auto row = here_.Rows.find(email);
  return row != here_.Rows.end() &&
         std::ranges::count(here_.Inbounds, row->second.InboundId, &Inbound::Id) > 0;
}

// If a client has another name on the node than here, the later one counts.
void InboundPlanner::chooseNames() {
  std::map<std::string, NameThere>& renamed = plan_.People.Renamed;
  for (const ReportedClient& client : plan_.There.Clients) {
    const auto name = renamed.find(client.Row.Email);
    if (name == renamed.end() || name->second.Email != client.EmailThere) continue;
    const auto here = here_.Others.find(name->first);
    const json::object* entry = client.FindEntry(name->first);
    json::object there = entry ? *entry : json::object();
    there["email"] = client.EmailThere;
    const bool isSeen = client.Known && client.Known->Row.RowId;
    const json::object seen{{"email", isSeen ? client.Known->Row.Email : ""}};
    if (here == here_.Others.end() || here_.IsForeign(name->first) || client.Inbounds.empty() ||
        !Rivals(there, here->second, isSeen ? &seen : nullptr, context_.Latest).CountsThere("email"))
      renamed.erase(name);
    else if (name->second.DecidedAt > context_.Latest) name->second.DecidedAt = 0;
  }
}

// Ann was deleted on the node, and then somebody else was added there as "ann". If the first Ann is on no
// other panel, the second takes her place here, and pays for nothing that the first has used.
Result<void> InboundPlanner::findNewcomers() {
  std::unordered_map<std::string, const ReportedClient*> others;
  std::vector<std::string> emails;
  for (const ReportedClient& client : plan_.There.Clients) {
    const std::string& email = client.Row.Email;
    const bool hasOtherRow = client.Known ? client.Known->Row.RowId.value_or(client.Row.Id) != client.Row.Id
                                          : !here_.HasClient(email);
    if (!hasOtherRow || client.Inbounds.empty() || here_.IsShared(email) || !here_.Rows.contains(email))
      continue;
    others[email] = &client;
    emails.push_back(email);
  }
  if (emails.empty()) return {};
  for (const auto& [email, record] : TRY(store::ClientRecordsByEmail(handle_, emails))) {
    const ReportedClient& client = *others.at(email);
    const json::object* entry = client.FindEntry(email);
    const UnixMs created = entry ? CreationIn(*entry) : 0;
    const bool mayBeSame = client.Row.SubId == record.SubID || !created || created == record.CreatedAt;
    if (here_.HasClient(email) ? mayBeSame : !successors_.contains(email)) continue;
    ClientTraffic& row = here_.Rows.at(email);
    const std::int64_t id = row.Id, inboundId = row.InboundId;
    row = client.Row;
    row.Id = id;
    row.InboundId = inboundId;
    if (HasImportedCounters(client.Row)) row.Up = row.Down = 0;
    view_.Newcomers.insert(email);
  }
  return {};
}

// Keeps in mind who was put on an inbound or taken off it, until the node has been seen to agree.
void InboundPlanner::findMoved() {
  for (const auto& [client, email] : here_.Clients) {
    if (client.Moved.empty() || !email) continue;
    std::vector<std::string> pending = CommaList(client.Moved);
    std::erase_if(pending, [&](const std::string& text) {
      const std::vector<std::string> move = Split(text + "/0", '/');  // earlier versions note no time
      const std::int64_t inboundId = ParseInteger(move[0]).value_or(0);
      if (isSettled(inboundId, *email)) return true;
      moved_[inboundId][*email] = ParseInteger(move[1]).value_or(0);
      return false;
    });
    view_.Moved[client.Id] = Join(pending, ",");
  }
}

bool InboundPlanner::isSettled(std::int64_t inboundId, const std::string& email) const {
  if (std::ranges::find(here_.Inbounds, inboundId, &Inbound::Id) == here_.Inbounds.end()) return true;
  if (context_.IsPending(inboundId)) return false;  // its clients won't be noted as seen
  const auto row = std::ranges::find(rows_, inboundId, &InboundRow::Id);
  return row != rows_.end() && row->Settings &&
         (row->Settings->FindClient(email) != nullptr) == here_.IsOn(inboundId, Trim(email));
}

// Whether this panel has the inbound already: as its own, if the node leads this panel in turn, or from
// another node that is also a node of this one. An inbound that the node has yet to hand on may be either.
bool InboundPlanner::isHadElsewhere(const Inbound& reported) const {
  const std::string origin = here_.OriginOf(reported);
  return (reported.NodeID && reported.OriginNodeGuid.empty()) || origin == context_.OwnGuid ||
         here_.Origins.contains(origin);
}

// The node's counters of these clients include what was counted elsewhere, and charged from there. Of two
// panels that lead each other, the one with the smaller GUID charges what clients of both use.
void InboundPlanner::noteOtherCounts(const InboundRow& row) {
  const bool isCountedHere =
      here_.OriginOf(*row.There) == context_.OwnGuid && context_.OwnGuid < here_.Node.Guid;
  if (!row.Settings) return;
  for (const json::value& entry : row.Settings->Entries())
    if (std::string email = Trim(EmailOf(entry)); !isCountedHere || !here_.HasClient(email))
      view_.CountedElsewhere.insert(std::move(email));
}

// Puts what was changed here on top of the report. For a client who was put on the inbound or taken off it a
// moment ago, nobody knows whether the node has heard of that: this panel's word counts.
bool InboundPlanner::rebase(InboundRow& row) const {
  SettingsDocument before = SettingsSeen(row, plan_), there = ParseOrNone(row.Settings->Text());
  if (const auto moved = moved_.find(row.Id); moved != moved_.end()) {
    before.RemoveClients(
        [&](const json::object& entry) { return moved->second.contains(std::string(EmailOf(entry))); });
    there.RemoveClients([&](const json::object& entry) {
      const auto client = moved->second.find(std::string(EmailOf(entry)));
      const ValueDates dates = DatesOf(entry);
      return client != moved->second.end() && !here_.IsOn(row.Id, Trim(client->first)) &&
             !(dates.Of(JoinedKey) != dates.Of("") &&
               dates.Of(JoinedKey) > client->second);  // he has come back there
    });
  }
  auto merged = MergeSettings(before.Text(), row.Here->Settings.Text, there.Text());
  if (!merged) return false;
  row.IsBehind |= !HaveSameClients(*merged, *row.Settings);
  row.Settings = *std::move(merged);
  return true;
}

// Whoever switches an inbound back may do so while the node has yet to get the first switch. A report that
// was asked for before doesn't show then that the node agrees, so what store::NoteEdit has noted stays.
void InboundPlanner::keepSwitch(const InboundRow& row, SeenInbound& next) const {
  const bool isLatest = !here_.Node.ConfigDirty || here_.Node.ConfigDirtyAt < report_.AskedAt;
  if (isLatest || !row.Seen || row.Here->Enable != row.There->Enable) return;
  const auto before = ParseJsonObject(row.Seen->Form);
  const bool isNoted = before && before->contains("enable") && At(*before, "enable") != row.Here->Enable;
  auto form = isNoted ? ParseJsonObject(next.Form) : Fail("nothing is pending");
  if (!form) return;
  (*form)["enable"] = !row.Here->Enable;
  next.Form = CompactJson(*form);
}

void InboundPlanner::noteSeen(const InboundRow& row, const std::set<std::string_view>& unknown) {
  SeenInbound next = AsSeen(context_.NodeId, *row.There, *row.Here);
  next.Form = withoutKeys(std::move(next.Form), unknown);
  keepSwitch(row, next);
  const SeenInbound* seen = row.Seen;
  if (!seen) return plan_.Seen.push_back(std::move(next));
  const std::string& tag = row.There->Tag;
  const bool hasNewTagHere = tag == seen->Tag && tag != TagOnNode(row.Here->Tag, context_.NodeId);
  if (hasNewTagHere) next.TagHere = seen->TagHere;  // the node has yet to get it
  if (seen->Tag != next.Tag || seen->TagHere != next.TagHere || seen->IdThere != next.IdThere ||
      seen->Settings != next.Settings || seen->Form != next.Form)
    plan_.Seen.push_back(std::move(next));
}

// Whether the node has lost the list of the inbound's clients, which is restored from here.
bool InboundPlanner::isEmptied(const InboundRow& row) const {
  return std::ranges::any_of(row.Unlisted, [&](const auto& email) { return here_.IsOn(row.Id, email); });
}

Result<void> InboundPlanner::planInbound(InboundRow& row) {
  const Inbound& stored = *row.Here;
  const Inbound& there = *row.There;
  // The node may have an inbound of its own under the tag of one that it has yet to get from here.
  if (stored.OriginNodeGuid.empty() && !row.IsOpen) return {};
  Inbound next = stored;
  takeCounters(there, next);
  next.OriginNodeGuid = here_.OriginOf(there);
  if (!there.Certificates.Text.empty()) next.Certificates = there.Certificates;
  plan_.IsVisible |= next.Certificates != stored.Certificates;  // apps are told of them
  if (row.IsOpen) {
    const std::set<std::string_view> unknown = findUnknown(row);
    takeFields(row, unknown, next);
    const std::size_t changed = plan_.Entries.size();
    const bool isAsThere = entries_.Plan(row) && !view_.MayBeBehind;
    noteSeen(row, unknown);
    if (isAsThere && (plan_.Entries.size() > changed || !isPushedAlike(stored, next))) {
      plan_.Pushed.push_back({next, there.Tag});
      plan_.Pushed.back().Inbound.Settings = there.Settings;
    }
  } else if (!view_.MayBeBehind && row.Settings && isEmptied(row)) {
    context_.WarnOnce(fmt::format(
        "setRemoteTraffic: node {} reported zero clients for tag {} while the hub has {} attached — keeping "
        "them and re-pushing",
        context_.NodeId, Quoted(there.Tag), here_.Attached.at(stored.Id).size()));
    noteSeen(row, findUnknown(row));  // or the reconcile would take the node for up to date
    plan_.Unpushed.push_back(stored.Id);
  }
  if (!isSame(stored, next)) plan_.Inbounds.push_back(std::move(next));
  return {};
}

// The node's counters are copied, unless it has yet to apply a reset that was just made here.
void InboundPlanner::takeCounters(const Inbound& there, Inbound& next) const {
  const std::int64_t up = store::ClampCounter(there.Up), down = store::ClampCounter(there.Down);
  const bool wasJustReset = IsRecent(context_.Now, next.LastTrafficResetTime, resetDelay);
  if (wasJustReset && store::UsedTraffic(next.Up, next.Down) < store::UsedTraffic(up, down)) return;
  next.Up = up;
  next.Down = down;
}

// Returns the keys of the fields that the node can't have changed: an older program doesn't report what it
// doesn't know, and a newer one must get the value from here first.
std::set<std::string_view> InboundPlanner::findUnknown(const InboundRow& row) const {
  std::set<std::string_view> unknown;
  const std::set<std::string, std::less<>>& reported = report_.InboundKeys;
  const auto before = ParseJsonObject(row.Seen ? row.Seen->Form : "");
  for (const Field& field : PushedInboundFields()) {
    const bool isNew = before && !before->contains(field.Json) && !isSame(field, *row.Here, *row.There);
    if (isNew || (!reported.empty() && !reported.contains(field.Json))) unknown.insert(field.Json);
  }
  return unknown;
}

// Takes over what was changed on the node, but not here.
void InboundPlanner::takeFields(const InboundRow& row, const std::set<std::string_view>& unknown,
                                Inbound& next) {
  const Inbound& there = *row.There;
  const auto before = FromJson<Inbound>(view_.MayBeBehind && row.Seen ? row.Seen->Form : "");
  for (const Field& field : PushedInboundFields()) {
    const bool isOurs = view_.MayBeBehind && !(before && isSame(field, next, *before));
    if (!isOurs && !unknown.contains(field.Json)) CopyFields({&field, 1}, there, next);
  }
  next.SubSortIndex = next.SubSortIndex ? next.SubSortIndex : 1;
  next.TrafficResetDay = NormalizeTrafficResetDay(next.TrafficResetDay);
  next.LastTrafficResetTime = std::max(next.LastTrafficResetTime, there.LastTrafficResetTime);
  plan_.IsVisible |= !isPushedAlike(*row.Here, next);
}

// A node that has no inbounds at all has lost them, and none was deleted there. So what was seen of them is
// forgotten: as if they were new, it also gets those that it still lacks when it has others again. So are
// those that were deleted here and left to the node, or they would be deleted there as soon as they are
// selected again.
void InboundPlanner::forgetLost(const Selection& selection) {
  for (const SeenInbound& seen : here_.Seen)
    if (std::ranges::find(here_.Inbounds, seen.InboundId, &Inbound::Id) != here_.Inbounds.end() ||
        !selection.Manages(seen.Tag))
      plan_.Unseen.push_back(seen.InboundId);
}

// A node that has nothing at all has lost it, and gets it back.
void InboundPlanner::planRecovery(const Selection& selection) {
  for (const Inbound& stored : here_.Inbounds)
    if (stored.Enable && selection.Manages(stored.Tag)) plan_.Unpushed.push_back(stored.Id);
  if (!plan_.Unpushed.empty())
    context_.WarnOnce(
        fmt::format("setRemoteTraffic: node {} reported no inbounds while the hub has {} — "
                    "keeping them and re-pushing",
                    context_.NodeId, plan_.Unpushed.size()));
}

// Stored inbounds that the node has no more. One that is disabled here may be missing there.
void InboundPlanner::planVanished() {
  const Selection selection(here_.Node);
  if (rows_.empty()) forgetLost(selection);
  if (view_.MayBeBehind) return;
  if (rows_.empty()) return planRecovery(selection);
  const auto isMissing = [this](std::int64_t id) {
    return !context_.IsPending(id) && std::ranges::find(rows_, id, &InboundRow::Id) == rows_.end();
  };
  for (const SeenInbound& seen : here_.Seen)
    if (isMissing(seen.InboundId)) plan_.Unseen.push_back(seen.InboundId);
  for (const Inbound& stored : here_.Inbounds) {
    if (!isMissing(stored.Id) || !stored.Enable || !selection.Manages(stored.Tag)) continue;
    context_.WarnOnce(fmt::format(
        "setRemoteTraffic: node {} no longer reports inbound {} (id {}, port {}) — removing it centrally",
        context_.NodeId, Quoted(stored.Tag), stored.Id, stored.Port));
    plan_.VanishedInbounds.push_back(stored);
  }
}

// Whether the plan overwrites nothing that was changed here since its making began. Then all is as if the
// merge had come first.
Result<bool> isUntouched(store::Write& write, const MergePlan& plan) {
  if (!plan.OnlyNotes() || plan.IsVisible) return false;
  const auto isAlike = [](const Inbound& a, const Inbound& b) {
    return std::ranges::all_of(db::TableOf<Inbound>().Columns, [&](const Field& column) {
      return column.Column == std::string_view("settings") || isSame(column, a, b);
    });
  };
  for (const Inbound& next : plan.Inbounds) {
    const auto now = store::GetInbound(write, next.Id);
    if (!now || !isAlike(*now, *std::ranges::find(plan.Here.Inbounds, next.Id, &Inbound::Id))) return false;
  }
  const auto forms = TRY(store::SeenForms(write, plan.Here.Node.Id));
  for (const SeenInbound& seen : plan.Here.Seen)
    if (ValueIn(forms, seen.InboundId) != seen.Form) return false;
  std::unordered_set<std::int64_t> ids;
  for (const NodeClientTraffic& client : plan.Clients.Seen) ids.insert(client.Id);
  if (ids.contains(0)) return false;  // somebody else may be noted under his name by now
  const auto concerned = std::views::filter([&](const auto& client) { return ids.contains(client.Row.Id); });
  const std::vector<store::NodeClient> now = TRY(store::ClientsOfNode(write, plan.Here.Node.Id));
  return std::ranges::equal(now | concerned, plan.Here.Clients | concerned, [](const auto& a, const auto& b) {
    return a.Row == b.Row && a.Email == b.Email;
  });
}

}  // namespace

bool MergePlan::IsEmpty() const { return OnlyCounts() && Inbounds.empty() && Clients.IsEmpty(); }

// What else changes of an inbound changes what was last seen of it, too.
bool MergePlan::OnlyCounts() const { return OnlyNotes() && Seen.empty(); }

bool MergePlan::OnlyNotes() const {
  return NewInbounds.empty() && VanishedInbounds.empty() && Entries.empty() && Clients.OnlyCounts() &&
         States.empty() && Left.empty() && Unseen.empty() && Pushed.empty() &&
         (Unpushed.empty() || Here.Node.ConfigDirty);
}

Result<MergePlan> PlanMerge(db::Handle& handle, const MergeContext& context,
                            const runtime::TrafficSnapshot& report) {
  MergePlan plan;
  plan.There = TRY(ReadReport(handle, context.Tombstones, report));
  plan.Here = TRY(StoredNode::Read(handle, context.NodeId, context.OwnGuid));
  return InboundPlanner(handle, context, report, std::move(plan)).Make();
}

SettingsDocument SettingsSeen(const InboundRow& inbound, const MergePlan& plan) {
  SettingsDocument settings = ParseOrNone(inbound.Seen ? inbound.Seen->Settings : "");
  TakeNames(plan.People.Seen, settings);
  return settings;
}

SeenInbound AsSeen(std::int64_t nodeId, const Inbound& there, const Inbound& here) {
  return {.NodeId = nodeId,
          .InboundId = here.Id,
          .IdThere = there.Id,
          .Tag = there.Tag,
          .TagHere = here.Tag,
          .Settings = there.Settings.Text,
          .Form = PushedForm(there)};
}

Result<bool> IsCurrent(store::Write& write, const MergePlan& plan) {
  const Node node = TRY(store::GetNode(write, plan.Here.Node.Id));
  const auto isSame = [](const NodePendingReset& a, const NodePendingReset& b) {
    return a.Id == b.Id && a.QueuedAt == b.QueuedAt;
  };
  if (!std::ranges::equal(TRY(store::PendingNodeResets(write, node.Id)), plan.Here.Resets, isSame))
    return false;
  if (node.ConfigDirtyAt != plan.Here.Node.ConfigDirtyAt || node.ConfigDirty != plan.Here.Node.ConfigDirty)
    return isUntouched(write, plan);
  if (!plan.NewInbounds.empty() && TRY(store::OriginsOfOtherNodes(write, node.Id)) != plan.Here.Origins)
    return false;
  for (const EntriesPlan& entries : plan.Entries)
    if (!TRY(store::HasSettings(write, entries.Inbound->Id, entries.Inbound->Here->Settings.Text)))
      return false;
  if (plan.Here.HasProof) return false;  // he may have got other keys since
  if (plan.Joining.empty()) return true;
  return TRY(store::ClientsElsewhere(write, node.Id, plan.Joining)).empty();
}

}  // namespace nodes
