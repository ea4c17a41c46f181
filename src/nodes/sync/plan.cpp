#include "nodes/sync/plan.h"

#include "base/due.h"
#include "base/text.h"
#include "db/expressions.h"
#include "model/clients/rules.h"
#include "model/inbounds/tags.h"
#include "nodes/selection.h"
#include "nodes/sync/entries.h"
#include "nodes/sync/pairs.h"
#include "nodes/sync/plan_clients.h"
#include "nodes/sync/plan_entries.h"
#include "store/directory/commit.h"
#include "store/nodes/marks.h"
#include "store/nodes/rows.h"
#include "store/traffic/counters.h"

namespace nodes {
namespace {

constexpr std::chrono::seconds resetDelay(30);  // how long a node may take to apply the reset of an inbound

// What a panel pushes of an inbound, and its node may change, beside the settings.
constexpr std::tuple pushedFields{&Inbound::Enable,   &Inbound::Remark,       &Inbound::SubSortIndex,
                                  &Inbound::Listen,   &Inbound::Port,         &Inbound::Protocol,
                                  &Inbound::Total,    &Inbound::ExpiryTime,   &Inbound::StreamSettings,
                                  &Inbound::Sniffing, &Inbound::TrafficReset, &Inbound::TrafficResetDay};

bool isPushedAlike(const Inbound& a, const Inbound& b) {
  return std::apply([&](auto... fields) { return ((a.*fields == b.*fields) && ...); }, pushedFields);
}

void takePushed(const Inbound& from, Inbound& to) {
  std::apply([&](auto... fields) { ((to.*fields = from.*fields), ...); }, pushedFields);
}

bool isSame(const Inbound& a, const Inbound& b) {
  return isPushedAlike(a, b) && a.Up == b.Up && a.Down == b.Down && a.OriginNodeGuid == b.OriginNodeGuid &&
         a.LastTrafficResetTime == b.LastTrafficResetTime && a.Certificates == b.Certificates;
}

class InboundPlanner {
 public:
  InboundPlanner(db::Handle& handle, const MergeContext& context, NodeReport& report, StoredNode& here)
      : context_(context), report_(report), here_(here), entries_(handle, context, here, plan_) {}

  Result<MergePlan> Make();

 private:
  Result<std::vector<std::int64_t>> findPairs() const;
  bool isEmptied(const Inbound& stored, const ReportedInbound& reported) const;
  bool isHadElsewhere(const Inbound& reported) const;
  void noteOtherCounts(const ReportedInbound& reported);
  void noteFormerEmails(const Inbound& stored, const ReportedInbound& reported);
  void noteRenames(const Inbound& stored, const ReportedInbound& reported);
  bool rebase(const Inbound& stored, ReportedInbound& reported);
  void noteSeen(const Inbound& stored, const Inbound& there);

  Result<void> planInbound(std::size_t index);
  void takeCounters(const Inbound& there, Inbound& next) const;
  Inbound changedThere(const Inbound& stored, const Inbound& there) const;
  void takeFields(const Inbound& there, Inbound& next);
  bool isBehind(const Inbound& stored, const ReportedInbound& reported) const;
  void planVanished();
  void forgetLost();
  void planRecovery(const Selection& selection);

  const MergeContext& context_;
  NodeReport& report_;
  StoredNode& here_;
  MergePlan plan_;
  EntriesPlanner entries_;

  ClientsView view_;
  std::vector<std::int64_t> pairs_;  // see findPairs
  std::vector<const Inbound*> missing_;  // stored inbounds that the node doesn't report
  std::unordered_set<std::int64_t> behind_;  // inbounds that lack changes of this panel, by id
};

Result<MergePlan> InboundPlanner::Make() {
  const Node& node = plan_.Node = here_.Node;
  plan_.Resets = here_.Resets;
  plan_.Origins = here_.Origins;
  plan_.NodeKey = here_.NodeKey;
  // What the node has refused stays pending. It mustn't keep the rest of the node out of step.
  const bool isSettled = context_.Reconciled && context_.ReconciledAt == node.ConfigDirtyAt;
  view_.MayBeBehind = node.ConfigDirty && !isSettled;
  view_.KeepsLimits = view_.MayBeBehind || (context_.Reconciled && context_.Reconciled->HasPushed);
  pairs_ = TRY(findPairs());
  for (const std::int64_t id : pairs_) {
    const auto stored = std::ranges::find(here_.Inbounds, id, &Inbound::Id);
    plan_.Matches.push_back(stored == here_.Inbounds.end() ? nullptr : &*stored);
  }
  for (const Inbound& inbound : here_.Inbounds)
    if (std::ranges::find(pairs_, inbound.Id) == pairs_.end()) missing_.push_back(&inbound);

  for (std::size_t i = 0; i < report_.Inbounds.size(); ++i) {
    ReportedInbound& reported = report_.Inbounds[i];
    const Inbound* stored = plan_.Matches[i];
    const std::string& tag = reported.Inbound.Tag;
    if (!reported.Settings)
      context_.WarnOnce(fmt::format("setRemoteTraffic: parse clients for tag {} failed: {}", Quoted(tag),
                                    reported.Problem));
    const bool isOpen = reported.Settings && !context_.IsPending(pairs_[i]);
    if (stored && reported.Settings && (view_.MayBeBehind || !isOpen)) noteFormerEmails(*stored, reported);
    if (stored && isOpen) noteRenames(*stored, reported);
    view_.IsOpen.push_back(isOpen && stored && !isEmptied(*stored, reported) &&
                           (!view_.MayBeBehind || rebase(*stored, reported)));
    if (stored) continue;
    if (isHadElsewhere(reported.Inbound)) noteOtherCounts(reported);
    else if (pairs_[i]) plan_.Unpushed.push_back(pairs_[i]);  // its deletion hasn't reached the node
    else if (isOpen && !view_.MayBeBehind) plan_.NewInbounds.push_back({.Index = i});
  }
  plan_.Clients = PlanClients(context_, report_, view_, plan_.Matches, here_, plan_.IsVisible);
  plan_.States = plan_.Clients.Admitted;
  for (std::size_t i = 0; i < report_.Inbounds.size(); ++i)
    if (plan_.Matches[i]) TRY(planInbound(i));
  for (AdoptionPlan& adoption : plan_.NewInbounds)
    TRY(entries_.PlanAdoption(adoption, *report_.Inbounds[adoption.Index].Settings));
  planVanished();
  plan_.IsVisible |= !plan_.NewInbounds.empty() || !plan_.VanishedInbounds.empty() || !plan_.Entries.empty();
  return std::move(plan_);
}

// Returns for each reported inbound the id that it has here, or had before it was deleted; 0 for a new one.
Result<std::vector<std::int64_t>> InboundPlanner::findPairs() const {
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
  for (const ReportedInbound& reported : report_.Inbounds)
    there.push_back(placeOf(reported.Inbound, here_.OriginOf(reported.Inbound)));
  Pairs pairs = FindPairs(context_.NodeId, here_.Seen, here, there);
  for (const auto& [id, index] : pairs.Unclear)
    return Fail("setRemoteTraffic: inbound {} has ambiguous compatible central aliases",
                Quoted(there[index].Tag));
  return std::move(pairs.Here);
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
void InboundPlanner::noteOtherCounts(const ReportedInbound& reported) {
  const bool isCountedHere =
      here_.OriginOf(reported.Inbound) == context_.OwnGuid && context_.OwnGuid < here_.Node.Guid;
  if (!reported.Settings) return;
  for (const json::value& entry : reported.Settings->Entries())
    if (std::string email = Trim(EmailOf(entry)); !isCountedHere || !here_.HasClient(email))
      view_.CountedElsewhere.insert(std::move(email));
}

// Until the node is told who has an email now, it counts for the one who had it.
void InboundPlanner::noteFormerEmails(const Inbound& stored, const ReportedInbound& reported) {
  const auto seen = std::ranges::find(here_.Seen, stored.Id, &SeenInbound::InboundId);
  if (seen == here_.Seen.end()) return;
  for (const FormerHolder& former : FindFormerHolders(seen->Settings, stored.Settings.Text))
    if (HasClient(*reported.Settings, former.Entry))
      view_.FormerEmails[std::string(EmailOf(former.Entry))] = former.Renamed ? former.Renamed->Email : "";
}

void InboundPlanner::noteRenames(const Inbound& stored, const ReportedInbound& reported) {
  const auto seen = std::ranges::find(here_.Seen, stored.Id, &SeenInbound::InboundId);
  if (seen == here_.Seen.end() || seen->Settings == reported.Inbound.Settings.Text) return;
  plan_.Renamed.merge(FindRenamedThere(seen->Settings, stored.Settings.Text, reported.Settings->Text()));
}

// Puts what was changed here on top of the report.
bool InboundPlanner::rebase(const Inbound& stored, ReportedInbound& reported) {
  const auto seen = std::ranges::find(here_.Seen, stored.Id, &SeenInbound::InboundId);
  if (seen == here_.Seen.end()) return false;
  auto merged = MergeSettings(seen->Settings, stored.Settings.Text, reported.Settings->Text());
  if (!merged) return false;
  if (reported.Settings->IsChanged() || !HaveSameClients(*merged, *reported.Settings))
    behind_.insert(stored.Id);
  reported.Settings = *std::move(merged);
  return true;
}

void InboundPlanner::noteSeen(const Inbound& stored, const Inbound& there) {
  const auto seen = std::ranges::find(here_.Seen, stored.Id, &SeenInbound::InboundId);
  SeenInbound next = AsSeen(context_.NodeId, there, stored);
  if (seen == here_.Seen.end()) return plan_.Seen.push_back(std::move(next));
  const bool hasNewTagHere = there.Tag == seen->Tag && there.Tag != TagOnNode(stored.Tag, context_.NodeId);
  if (hasNewTagHere) next.TagHere = seen->TagHere;  // the node has yet to get it
  if (seen->Tag != next.Tag || seen->TagHere != next.TagHere || seen->IdThere != next.IdThere ||
      seen->Settings != next.Settings || seen->Form != next.Form)
    plan_.Seen.push_back(std::move(next));
}

// Whether the node has lost the list of the inbound's clients, which is restored from here.
bool InboundPlanner::isEmptied(const Inbound& stored, const ReportedInbound& reported) const {
  const auto attached = here_.Attachments.Here.find(stored.Id);
  return attached != here_.Attachments.Here.end() &&
         std::ranges::any_of(reported.Unlisted,
                             [&](const auto& email) { return attached->second.contains(email); });
}

// Whether the node lacks changes of this panel, such as the deletion of a client.
bool InboundPlanner::isBehind(const Inbound& stored, const ReportedInbound& reported) const {
  return view_.MayBeBehind ? behind_.contains(stored.Id)
                           : reported.Settings->Text() != reported.Inbound.Settings.Text;
}

Result<void> InboundPlanner::planInbound(std::size_t index) {
  const Inbound& stored = *plan_.Matches[index];
  ReportedInbound& reported = report_.Inbounds[index];
  // The node may have an inbound of its own under the tag of one that it has yet to get from here.
  if (stored.OriginNodeGuid.empty() && !view_.IsOpen[index]) return {};
  Inbound next = stored;
  takeCounters(reported.Inbound, next);
  next.OriginNodeGuid = here_.OriginOf(reported.Inbound);
  if (!reported.Inbound.Certificates.Text.empty()) next.Certificates = reported.Inbound.Certificates;
  if (view_.IsOpen[index]) {
    takeFields(view_.MayBeBehind ? changedThere(stored, reported.Inbound) : reported.Inbound, next);
    const std::size_t changed = plan_.Entries.size();
    const bool isAsThere =
        TRY(entries_.Plan(stored, reported, isBehind(stored, reported))) && !view_.MayBeBehind;
    noteSeen(stored, reported.Inbound);
    if (isAsThere && (plan_.Entries.size() > changed || !isPushedAlike(stored, next))) {
      plan_.Pushed.push_back({next, reported.Inbound.Tag});
      plan_.Pushed.back().Inbound.Settings = reported.Inbound.Settings;
    }
  } else if (!view_.MayBeBehind && reported.Settings && isEmptied(stored, reported)) {
    context_.WarnOnce(fmt::format(
        "setRemoteTraffic: node {} reported zero clients for tag {} while the hub has {} attached — keeping "
        "them and re-pushing",
        context_.NodeId, Quoted(reported.Inbound.Tag), here_.Attachments.Here.at(stored.Id).size()));
    plan_.Unpushed.push_back(stored.Id);
  }
  if (!isSame(stored, next)) plan_.Inbounds.push_back(std::move(next));
  return {};
}

// The node's counters are copied, unless it has yet to apply a reset that was just made here.
void InboundPlanner::takeCounters(const Inbound& there, Inbound& next) const {
  const bool wasJustReset = IsRecent(context_.Now, next.LastTrafficResetTime, resetDelay);
  if (wasJustReset && store::UsedTraffic(next.Up, next.Down) < store::UsedTraffic(there.Up, there.Down))
    return;
  next.Up = there.Up;
  next.Down = there.Down;
}

// Returns the inbound with what was changed on the node but not here.
Inbound InboundPlanner::changedThere(const Inbound& stored, const Inbound& there) const {
  Inbound next = stored;
  const auto seen = std::ranges::find(here_.Seen, stored.Id, &SeenInbound::InboundId);
  const auto before = FromJson<Inbound>(seen == here_.Seen.end() ? "" : seen->Form);
  if (!before) return next;
  const auto take = [&](auto field) {
    if (stored.*field == (*before).*field) next.*field = there.*field;
  };
  std::apply([&](auto... fields) { (take(fields), ...); }, pushedFields);
  return next;
}

void InboundPlanner::takeFields(const Inbound& there, Inbound& next) {
  using I = Inbound;
  const auto differs = [&](auto... members) { return ((next.*members != there.*members) || ...); };
  plan_.IsVisible |= differs(&I::Remark, &I::Listen, &I::Port, &I::Total, &I::ExpiryTime, &I::Enable);
  takePushed(there, next);
  next.SubSortIndex = there.SubSortIndex ? there.SubSortIndex : 1;
  next.TrafficResetDay = NormalizeTrafficResetDay(there.TrafficResetDay);
  next.LastTrafficResetTime = std::max(next.LastTrafficResetTime, there.LastTrafficResetTime);
}

// Nothing was deleted on a node that has no inbounds at all. As if they were new, it gets back even those
// that are still missing when it has some again.
void InboundPlanner::forgetLost() {
  for (const SeenInbound& seen : here_.Seen)
    if (std::ranges::find(here_.Inbounds, seen.InboundId, &Inbound::Id) != here_.Inbounds.end())
      plan_.Unseen.push_back(seen.InboundId);
}

// A node that has nothing at all has lost it, and gets it back.
void InboundPlanner::planRecovery(const Selection& selection) {
  for (const Inbound* stored : missing_)
    if (stored->Enable && selection.Manages(stored->Tag)) plan_.Unpushed.push_back(stored->Id);
  if (!plan_.Unpushed.empty())
    context_.WarnOnce(
        fmt::format("setRemoteTraffic: node {} reported no inbounds while the hub has {} — "
                    "keeping them and re-pushing",
                    context_.NodeId, plan_.Unpushed.size()));
}

// Stored inbounds that the node has no more. One that is disabled here may be missing there.
void InboundPlanner::planVanished() {
  if (report_.Inbounds.empty()) forgetLost();
  if (view_.MayBeBehind) return;
  const Selection selection(here_.Node);
  if (report_.Inbounds.empty()) return planRecovery(selection);
  for (const SeenInbound& seen : here_.Seen)
    if (!context_.IsPending(seen.InboundId) && std::ranges::find(pairs_, seen.InboundId) == pairs_.end())
      plan_.Unseen.push_back(seen.InboundId);
  for (const Inbound* stored : missing_) {
    if (!stored->Enable || context_.IsPending(stored->Id) || !selection.Manages(stored->Tag)) continue;
    context_.WarnOnce(fmt::format(
        "setRemoteTraffic: node {} no longer reports inbound {} (id {}, port {}) — removing it centrally",
        context_.NodeId, Quoted(stored->Tag), stored->Id, stored->Port));
    plan_.VanishedInbounds.push_back(*stored);
  }
}

// A client with the same credentials here and there is one client. A second master of several nodes would
// otherwise have it on the first of them only.
void recognize(const NodeReport& report, StoredNode& here) {
  const auto& others = here.Attachments.Elsewhere;
  for (const ReportedClient& client : report.Clients) {
    const auto other = others.find(client.Row.Email);
    if (other != others.end() && !client.Row.SubId.empty() && client.Row.SubId == other->second.SubId &&
        client.Row.UUID == other->second.UUID)
      here.Recognized.insert(client.Row.Email);
  }
}

}  // namespace

bool MergePlan::IsEmpty() const {
  return Inbounds.empty() && NewInbounds.empty() && VanishedInbounds.empty() && Entries.empty() &&
         Clients.IsEmpty() && States.empty() && Seen.empty() && Unseen.empty() &&
         (Unpushed.empty() || Node.ConfigDirty);
}

Result<MergePlan> PlanMerge(db::Handle& handle, const MergeContext& context, NodeReport& report,
                            StoredNode& here) {
  std::vector<std::string> emails;
  for (const ReportedClient& client : report.Clients) emails.push_back(client.Row.Email);
  here = TRY(StoredNode::Read(handle, context.NodeId, context.OwnGuid, std::move(emails)));
  recognize(report, here);
  return InboundPlanner(handle, context, report, here).Make();
}

SeenInbound AsSeen(std::int64_t nodeId, const Inbound& there, const Inbound& here) {
  Inbound form{.ExcludeFromSub = there.ExcludeFromSub,
               .ShareAddrStrategy = there.ShareAddrStrategy,
               .ShareAddr = there.ShareAddr,
               .DisableFlow = there.DisableFlow};
  takePushed(there, form);
  return {.NodeId = nodeId,
          .InboundId = here.Id,
          .IdThere = there.Id,
          .Tag = there.Tag,
          .TagHere = here.Tag,
          .Settings = there.Settings.Text,
          .Form = ToJson(form).Text};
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
