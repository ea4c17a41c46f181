#include "nodes/sync/plan.h"

#include "base/logger.h"
#include "base/text.h"
#include "changes/clients/inbound_clients.h"
#include "db/expressions.h"
#include "model/clients/rules.h"
#include "model/inbounds/repairs.h"
#include "nodes/selection.h"
#include "nodes/sync/entries.h"
#include "nodes/sync/matching.h"
#include "nodes/sync/plan_clients.h"
#include "store/directory/commit.h"
#include "store/directory/rows.h"
#include "store/nodes/marks.h"
#include "store/nodes/rows.h"
#include "store/traffic/counters.h"

namespace nodes {
namespace {

using Emails = std::unordered_set<std::string>;

constexpr UnixMs resetDelay = 30'000;  // how long a node may take to apply the reset of an inbound

bool isPushedAlike(const Inbound& a, const Inbound& b) {
  return a.Enable == b.Enable && a.Remark == b.Remark && a.SubSortIndex == b.SubSortIndex &&
         a.Listen == b.Listen && a.Port == b.Port && a.Protocol == b.Protocol && a.Total == b.Total &&
         a.ExpiryTime == b.ExpiryTime && a.StreamSettings == b.StreamSettings && a.Sniffing == b.Sniffing &&
         a.TrafficReset == b.TrafficReset && a.TrafficResetDay == b.TrafficResetDay;
}

bool isSame(const Inbound& a, const Inbound& b) {
  return isPushedAlike(a, b) && a.Up == b.Up && a.Down == b.Down && a.OriginNodeGuid == b.OriginNodeGuid &&
         a.LastTrafficResetTime == b.LastTrafficResetTime;
}

// What a client has in common on all its inbounds, beside its expiry, its state and its comment.
constexpr const char* sharedKeys[] = {"subId", "group",    "limitIp",      "tgId",    "totalGB",
                                      "reset", "resetDay", "resetWeekday", "resetMax"};

json::object entryOf(const ClientRecord& record) {
  return ParseJsonObject(ToJson(ToClient(record)).Text).value_or(json::object());
}

SettingsDocument noSettings() { return SettingsDocument::Parse("{}").value(); }

class Planner {
 public:
  Planner(db::Handle& handle, const MergeContext& context, NodeReport& report, Central& central)
      : handle_(handle), context_(context), report_(report), central_(central) {}

  Result<MergePlan> Make();

 private:
  bool isEmptied(const Inbound& stored, const ReportedInbound& reported) const;
  bool isHadElsewhere(const Inbound& reported) const;
  void noteOtherCounts(const ReportedInbound& reported);
  bool rebase(const Inbound& stored, ReportedInbound& reported);
  void noteSeen(const Inbound& stored, const Inbound& there);

  Result<void> planInbound(std::size_t index);
  void takeCounters(const Inbound& there, Inbound& next) const;
  void takeFields(const Inbound& there, Inbound& next);
  Result<bool> planEntries(const Inbound& stored, ReportedInbound& reported);
  bool noteBehind(const Inbound& stored, bool isBehind);
  bool comesBack(const json::array& difference);
  void giveWay(const SettingsDocument& settings);
  Result<void> planAdoption(AdoptionPlan& plan);
  Emails findJoining(const Emails& attached, const SettingsDocument& settings);
  Result<bool> keepOwnValues(std::int64_t inboundId, const SettingsDocument& stored, const Emails& joining,
                             SettingsDocument& settings, std::vector<changes::ClientValues>& common);
  SettingsDocument seenSettings(std::int64_t inboundId) const;
  void planVanished();
  void forgetLost();
  void planRecovery(const Selection& selection);

  db::Handle& handle_;
  const MergeContext& context_;
  NodeReport& report_;
  Central& central_;
  MergePlan plan_;

  ClientsView view_;
  std::map<std::string_view, const Inbound*> missing_;  // see InboundMatches
  std::unordered_set<std::int64_t> behind_;  // inbounds that lack changes of this panel, by id
};

Result<MergePlan> Planner::Make() {
  const Node& node = plan_.Node = central_.Node;
  plan_.Resets = central_.Resets;
  plan_.Origins = central_.Origins;
  plan_.NodeKey = central_.NodeKey;
  // What the node has refused stays pending. It mustn't keep the rest of the node out of step.
  const bool isSettled = context_.Reconciled && context_.ReconciledAt == node.ConfigDirtyAt;
  view_.IsHeld = node.ConfigDirty && !isSettled;
  view_.KeepsLimits = view_.IsHeld || (context_.Reconciled && context_.Reconciled->HasPushed);
  InboundMatches matches = TRY(MatchInbounds(context_, report_, view_.IsHeld, central_));
  plan_.Matches = std::move(matches.Stored);
  missing_ = std::move(matches.Missing);

  for (std::size_t i = 0; i < report_.Inbounds.size(); ++i) {
    ReportedInbound& reported = report_.Inbounds[i];
    const Inbound* stored = plan_.Matches[i];
    const std::string& tag = reported.Inbound.Tag;
    if (!reported.Settings)
      context_.WarnOnce(fmt::format("setRemoteTraffic: parse clients for tag {} failed: {}", Quoted(tag),
                                    reported.Problem));
    const bool isOpen =
        reported.Settings && !context_.IsPending(tag) && !(stored && context_.IsPending(stored->Tag));
    view_.IsOpen.push_back(isOpen && stored && !isEmptied(*stored, reported) &&
                           (!view_.IsHeld || rebase(*stored, reported)));
    if (stored) continue;
    if (isHadElsewhere(reported.Inbound)) noteOtherCounts(reported);
    else if (std::ranges::find(central_.Seen, tag, &SeenInbound::Tag) != central_.Seen.end())
      plan_.Unpushed.push_back(tag);  // its deletion hasn't reached the node
    else if (isOpen && !view_.IsHeld) plan_.NewInbounds.push_back({.Index = i});
  }
  plan_.Clients = PlanClients(context_, report_, view_, plan_.Matches, central_, plan_.IsVisible);
  for (std::size_t i = 0; i < report_.Inbounds.size(); ++i)
    if (plan_.Matches[i]) TRY(planInbound(i));
  for (AdoptionPlan& adoption : plan_.NewInbounds) TRY(planAdoption(adoption));
  planVanished();
  plan_.IsVisible |= !plan_.NewInbounds.empty() || !plan_.VanishedInbounds.empty() || !plan_.Entries.empty();
  return std::move(plan_);
}

// Whether this panel has the inbound already: as its own, if the node leads this panel in turn, or from
// another node that is also a node of this one. An inbound that the node has yet to hand on may be either.
bool Planner::isHadElsewhere(const Inbound& reported) const {
  const std::string origin = central_.OriginOf(reported);
  return (reported.NodeID && reported.OriginNodeGuid.empty()) || origin == context_.OwnGuid ||
         central_.Origins.contains(origin);
}

// The node's counters of these clients include what was counted elsewhere, and charged from there. Of two
// panels that lead each other, the one with the smaller GUID charges what clients of both use.
void Planner::noteOtherCounts(const ReportedInbound& reported) {
  const bool isCountedHere =
      central_.OriginOf(reported.Inbound) == context_.OwnGuid && context_.OwnGuid < central_.Node.Guid;
  if (!reported.Settings) return;
  for (const json::value& entry : reported.Settings->Entries())
    if (std::string email = Trim(EmailOf(entry)); !isCountedHere || !central_.IsHere(email))
      view_.CountedElsewhere.insert(std::move(email));
}

// Puts what was changed here on top of the report.
bool Planner::rebase(const Inbound& stored, ReportedInbound& reported) {
  const auto seen = std::ranges::find(central_.Seen, stored.Id, &SeenInbound::InboundId);
  if (seen == central_.Seen.end()) return false;
  auto merged = MergeSettings(seen->Settings, stored.Settings.Text, reported.Settings->Text());
  if (!merged) return false;
  if (reported.Settings->IsChanged() || !HaveSameClients(*merged, *reported.Settings))
    behind_.insert(stored.Id);
  reported.Settings = *std::move(merged);
  return true;
}

void Planner::noteSeen(const Inbound& stored, const Inbound& there) {
  const auto seen = std::ranges::find(central_.Seen, stored.Id, &SeenInbound::InboundId);
  if (seen != central_.Seen.end() && seen->Tag == there.Tag && seen->Settings == there.Settings.Text) return;
  plan_.Seen.push_back(
      {.NodeId = context_.NodeId, .Tag = there.Tag, .InboundId = stored.Id, .Settings = there.Settings.Text});
}

// Inbounds --------------------------------------------------------------------------------------------------

// Whether the node has lost the list of the inbound's clients, which is restored from here.
bool Planner::isEmptied(const Inbound& stored, const ReportedInbound& reported) const {
  const auto here = central_.Attachments.Here.find(stored.Id);
  return here != central_.Attachments.Here.end() &&
         std::ranges::any_of(reported.Unlisted,
                             [&](const auto& email) { return here->second.contains(email); });
}

Result<void> Planner::planInbound(std::size_t index) {
  const Inbound& stored = *plan_.Matches[index];
  ReportedInbound& reported = report_.Inbounds[index];
  // The node may have an inbound of its own under the tag of one that it has yet to get from here.
  if (stored.OriginNodeGuid.empty() && !view_.IsOpen[index]) return {};
  Inbound next = stored;
  takeCounters(reported.Inbound, next);
  next.OriginNodeGuid = central_.OriginOf(reported.Inbound);
  if (view_.IsOpen[index]) {
    if (!view_.IsHeld) takeFields(reported.Inbound, next);
    const std::size_t changed = plan_.Entries.size();
    const bool isAsThere = TRY(planEntries(stored, reported)) && !view_.IsHeld;
    noteSeen(stored, reported.Inbound);
    if (isAsThere && (plan_.Entries.size() > changed || !isPushedAlike(stored, next)))
      plan_.Pushed.emplace_back(next).Settings = reported.Inbound.Settings;
  } else if (!view_.IsHeld && reported.Settings && isEmptied(stored, reported)) {
    context_.WarnOnce(fmt::format(
        "setRemoteTraffic: node {} reported zero clients for tag {} while the hub has {} attached — keeping "
        "them and re-pushing",
        context_.NodeId, Quoted(reported.Inbound.Tag), central_.Attachments.Here.at(stored.Id).size()));
    plan_.Unpushed.push_back(stored.Tag);
  }
  if (!isSame(stored, next)) plan_.Inbounds.push_back(std::move(next));
  return {};
}

// The node's counters are copied, unless it has yet to apply a reset that was just made here.
void Planner::takeCounters(const Inbound& there, Inbound& next) const {
  const bool wasJustReset =
      next.LastTrafficResetTime > 0 && context_.Now - next.LastTrafficResetTime < resetDelay;
  if (wasJustReset && store::UsedTraffic(next.Up, next.Down) < store::UsedTraffic(there.Up, there.Down))
    return;
  next.Up = there.Up;
  next.Down = there.Down;
}

void Planner::takeFields(const Inbound& there, Inbound& next) {
  const auto take = [&](auto... members) { ((next.*members = there.*members), ...); };
  using I = Inbound;
  const auto differs = [&](auto... members) { return ((next.*members != there.*members) || ...); };
  plan_.IsVisible |= differs(&I::Remark, &I::Listen, &I::Port, &I::Total, &I::ExpiryTime, &I::Enable);
  take(&I::Enable, &I::Remark, &I::Listen, &I::Port, &I::Protocol, &I::Total, &I::ExpiryTime,
       &I::StreamSettings, &I::Sniffing, &I::TrafficReset);
  next.SubSortIndex = there.SubSortIndex ? there.SubSortIndex : 1;
  next.TrafficResetDay = NormalizeTrafficResetDay(there.TrafficResetDay);
  next.LastTrafficResetTime = std::max(next.LastTrafficResetTime, there.LastTrafficResetTime);
}

// Nothing was deleted on a node that has no inbounds at all. As if they were new, it gets back even those
// that are still missing when it has some again.
void Planner::forgetLost() {
  for (const SeenInbound& seen : central_.Seen)
    if (std::ranges::find(central_.Inbounds, seen.InboundId, &Inbound::Id) != central_.Inbounds.end())
      plan_.Unseen.push_back(seen.Tag);
}

// A node that has nothing at all has lost it, and gets it back.
void Planner::planRecovery(const Selection& selection) {
  for (const auto& [tag, stored] : missing_)
    if (stored->Enable && selection.Manages(stored->Tag)) plan_.Unpushed.push_back(stored->Tag);
  if (!plan_.Unpushed.empty())
    context_.WarnOnce(
        fmt::format("setRemoteTraffic: node {} reported no inbounds while the hub has {} — "
                    "keeping them and re-pushing",
                    context_.NodeId, plan_.Unpushed.size()));
}

// Stored inbounds that the node has no more. One that is disabled here may be missing there.
void Planner::planVanished() {
  if (report_.Inbounds.empty()) forgetLost();
  if (view_.IsHeld) return;
  const Selection selection(central_.Node);
  if (report_.Inbounds.empty()) return planRecovery(selection);
  for (const SeenInbound& seen : central_.Seen)
    if (!context_.IsPending(seen.Tag) &&
        std::ranges::none_of(report_.Inbounds, [&](const ReportedInbound& reported) {
          return reported.Inbound.Tag == seen.Tag;
        }))
      plan_.Unseen.push_back(seen.Tag);
  for (const auto& [tag, stored] : missing_) {
    if (!stored->Enable || context_.IsPending(stored->Tag) || !selection.Manages(stored->Tag)) continue;
    context_.WarnOnce(fmt::format(
        "setRemoteTraffic: node {} no longer reports inbound {} (id {}, port {}) — removing it centrally",
        context_.NodeId, Quoted(stored->Tag), stored->Id, stored->Port));
    plan_.VanishedInbounds.push_back(*stored);
  }
}

// Entries ---------------------------------------------------------------------------------------------------

// Returns whether what is to be stored is exactly what the node has.
Result<bool> Planner::planEntries(const Inbound& stored, ReportedInbound& reported) {
  SettingsDocument& settings = *reported.Settings;
  const std::string& there = reported.Inbound.Settings.Text;
  // The node may have a client that was deleted here.
  bool isBehind = view_.IsHeld ? behind_.contains(stored.Id) : settings.Text() != there;
  giveWay(settings);
  isBehind |= LiftClientLifecycleInSettings(settings, central_.Rows);

  const auto here = central_.Attachments.Here.find(stored.Id);
  const Emails& attached = here == central_.Attachments.Here.end() ? Emails() : here->second;
  const Emails joining = findJoining(attached, settings);
  Emails leaving = attached;
  for (const json::value& entry : settings.Entries()) leaving.erase(Trim(EmailOf(entry)));
  const auto isUnchanged = [&] {
    return joining.empty() && leaving.empty() && settings.Text() == stored.Settings.Text;
  };
  if (isUnchanged()) return noteBehind(stored, isBehind) && settings.Text() == there;

  auto parsed = SettingsDocument::Parse(stored.Settings.Text);
  const SettingsDocument before = parsed ? *std::move(parsed) : noSettings();
  std::vector<changes::ClientValues> common;
  isBehind |= TRY(keepOwnValues(stored.Id, before, joining, settings, common));
  const bool isAsThere = noteBehind(stored, isBehind) && settings.Text() == there;
  if (isUnchanged()) return isAsThere;
  EntriesPlan& plan = plan_.Entries.emplace_back(EntriesPlan{.InboundId = stored.Id,
                                                             .Tag = stored.Tag,
                                                             .Before = stored.Settings.Text,
                                                             .Settings = &settings,
                                                             .Common = std::move(common)});
  plan.Delta.Removed.assign(leaving.begin(), leaving.end());
  for (const json::value& entry : settings.Entries()) {
    const std::string email(EmailOf(entry));
    const json::object* old = before.FindClient(email);
    if (joining.contains(Trim(email)) || (attached.contains(Trim(email)) && !(old && EqualJson(*old, entry))))
      plan.Delta.Changed.push_back(email);
  }
  return isAsThere;
}

// Returns whether the node has everything from this panel.
bool Planner::noteBehind(const Inbound& stored, bool isBehind) {
  if (isBehind) plan_.Unpushed.push_back(stored.Tag);
  return !isBehind;
}

// Whether this panel has put the difference right lately.
bool Planner::comesBack(const json::array& difference) {
  plan_.Differences.push_back(CompactJson(difference));
  return context_.Corrected.contains(plan_.Differences.back());
}

// Otherwise two masters of one node would undo each other's changes for ever.
void Planner::giveWay(const SettingsDocument& settings) {
  for (const json::value& entry : settings.Entries()) {
    const auto row = central_.Rows.find(std::string(EmailOf(entry)));
    const json::value* expiry = FindMember(entry, "expiryTime");
    if (row == central_.Rows.end() || !expiry || !expiry->is_int64()) continue;
    ClientTraffic& ours = row->second;
    const UnixMs expiryThere = expiry->get_int64();
    const bool isEnabledThere = changes::IsEnabled(entry.get_object());
    const bool isOver = (ours.ExpiryTime > 0 && ours.ExpiryTime <= context_.Now) ||
                        (ours.Total > 0 && store::UsedTraffic(ours.Up, ours.Down) >= ours.Total);
    if ((ours.ExpiryTime <= 0 || ours.ExpiryTime == expiryThere) && ours.Enable == isEnabledThere) continue;
    if (!comesBack({ours.Email, expiryThere, isEnabledThere}) || isOver) continue;
    if (ours.ExpiryTime > 0) ours.ExpiryTime = expiryThere;
    ours.Enable = isEnabledThere;
    plan_.States.push_back({.Email = ours.Email, .ExpiryTime = ours.ExpiryTime, .Enable = ours.Enable});
  }
}

Result<void> Planner::planAdoption(AdoptionPlan& plan) {
  SettingsDocument& settings = *report_.Inbounds[plan.Index].Settings;
  LiftClientLifecycleInSettings(settings, central_.Rows);
  const Emails joining = findJoining({}, settings);
  TRY(keepOwnValues(0, noSettings(), joining, settings, plan.Common));
  for (const json::value& entry : settings.Entries())
    if (joining.contains(Trim(EmailOf(entry)))) plan.Delta.Changed.emplace_back(EmailOf(entry));
  return {};
}

// Returns the clients that are to be attached.
Emails Planner::findJoining(const Emails& attached, const SettingsDocument& settings) {
  Emails joining;
  for (const json::value& entry : settings.Entries()) {
    const std::string email = Trim(EmailOf(entry));
    if (email.empty() || attached.contains(email)) continue;
    if (!central_.IsForeign(email)) joining.insert(email);
    if (!central_.IsShared(email)) plan_.Joining.push_back(email);
    if (central_.IsForeign(email))
      context_.WarnOnce(
          fmt::format("setRemoteTraffic: node {} reported client {}, which is attached only to inbounds of "
                      "another node — "
                      "not adopting (rename one side to remove the duplicate email)",
                      context_.NodeId, Quoted(email)));
  }
  return joining;
}

// Comments are this panel's own. What a client of several panels has in common is taken over if it was
// changed on the node, and added to `common`. Otherwise it is this panel's, too. Returns whether the node
// lacks any of that.
Result<bool> Planner::keepOwnValues(std::int64_t inboundId, const SettingsDocument& stored,
                                    const Emails& joining, SettingsDocument& settings,
                                    std::vector<changes::ClientValues>& common) {
  const auto records = TRY(store::ClientRecordsByEmail(handle_, {joining.begin(), joining.end()}));
  std::optional<SettingsDocument> seen;
  const auto isChangedThere = [&](const json::object& old, const json::object& entry, const char* key) {
    if (!central_.Rows.contains(std::string(EmailOf(entry)))) return false;
    if (!seen) seen = seenSettings(inboundId);
    const json::object* base = seen->FindClient(EmailOf(entry));
    return base ? HasSameMember(*base, old, key) : IsNewer(entry, old);
  };
  bool isBehind = false;
  settings.ChangeClients([&](json::object& entry) {
    const std::string email(EmailOf(entry));
    const auto record = records.find(Trim(email));
    const json::object known = record == records.end() ? json::object() : entryOf(record->second);
    const json::object* old = record == records.end() ? stored.FindClient(email) : &known;
    if (!old) return false;
    json::array difference;
    json::object taken;
    if (central_.IsShared(email))
      for (const char* key : sharedKeys) {
        if (HasSameMember(*old, entry, key)) continue;
        const json::value* value = entry.if_contains(key);
        const json::value there = value ? *value : nullptr;
        if (isChangedThere(*old, entry, key)) taken[key] = there;
        else if (TakeMember(*old, key, entry)) difference.insert(difference.end(), {key, there});
      }
    if (!taken.empty()) common.push_back({.Email = email, .Members = std::move(taken)});
    bool isChanged = !difference.empty();
    difference.push_back(json::string(email));
    if (isChanged) isBehind |= !comesBack(difference);
    // The node has disabled the client by counters of its own.
    if (central_.IsShared(email) && !central_.Rows.contains(email))
      isChanged |= TakeMember(*old, "enable", entry);
    return TakeMember(*old, "comment", entry) || isChanged;
  });
  return isBehind;
}

SettingsDocument Planner::seenSettings(std::int64_t inboundId) const {
  const auto seen = std::ranges::find(central_.Seen, inboundId, &SeenInbound::InboundId);
  if (seen == central_.Seen.end()) return noSettings();
  auto settings = SettingsDocument::Parse(seen->Settings);
  return settings ? *std::move(settings) : noSettings();
}

// A client with the same credentials here and there is one client. A second master of several nodes would
// otherwise have it on the first of them only.
void recognize(const NodeReport& report, Central& central) {
  const auto& others = central.Attachments.Elsewhere;
  for (const ReportedClient& client : report.Clients) {
    const auto other = others.find(client.Row.Email);
    if (other != others.end() && !client.Row.SubId.empty() && client.Row.SubId == other->second.SubId &&
        client.Row.UUID == other->second.UUID)
      central.Recognized.insert(client.Row.Email);
  }
}

}  // namespace

bool MergePlan::IsEmpty() const {
  return Inbounds.empty() && NewInbounds.empty() && VanishedInbounds.empty() && Entries.empty() &&
         Clients.IsEmpty() && States.empty() && Seen.empty() && Unseen.empty() &&
         (Unpushed.empty() || Node.ConfigDirty);
}

Result<MergePlan> PlanMerge(db::Handle& handle, const MergeContext& context, NodeReport& report,
                            Central& central) {
  std::vector<std::string> emails;
  for (const ReportedClient& client : report.Clients) emails.push_back(client.Row.Email);
  central = TRY(Central::Read(handle, context.NodeId, context.OwnGuid, std::move(emails)));
  recognize(report, central);
  return Planner(handle, context, report, central).Make();
}

Result<bool> IsCurrent(store::Write& write, const MergePlan& plan) {
  const Node node = TRY(store::GetNode(write, plan.Node.Id));
  const auto isSame = [](const NodePendingReset& a, const NodePendingReset& b) {
    return a.Id == b.Id && a.QueuedAt == b.QueuedAt;
  };
  if (node.ConfigDirtyAt != plan.Node.ConfigDirtyAt || node.ConfigDirty != plan.Node.ConfigDirty ||
      !std::ranges::equal(TRY(store::PendingNodeResets(write, node.Id)), plan.Resets, isSame))
    return false;
  if (!plan.NewInbounds.empty() && TRY(store::OriginsOfOtherNodes(write, node.Id)) != plan.Origins)
    return false;
  for (const EntriesPlan& entries : plan.Entries)
    if (!TRY(store::HasSettings(write, entries.InboundId, entries.Before))) return false;
  if (plan.Joining.empty()) return true;
  return TRY(store::AttachmentsAround(write, node.Id, plan.Joining)).Elsewhere.empty();
}

}  // namespace nodes
