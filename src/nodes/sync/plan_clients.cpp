#include "nodes/sync/plan_clients.h"

#include "base/json/json_members.h"
#include "model/clients/dates.h"
#include "model/clients/shared.h"
#include "model/traffic/client.h"
#include "model/traffic/renewal.h"
#include "nodes/sync/entries.h"
#include "store/directory/rows.h"
#include "store/traffic/counters.h"

namespace nodes {
namespace {

constexpr UnixMs clockTolerance = 60'000;  // by which a node's clock may be ahead of this panel's

bool hasSpent(const ClientTraffic& row, std::int64_t up, std::int64_t down) {
  return row.Total > 0 && store::UsedTraffic(up, down) >= row.Total;
}

// One counter may have grown beyond the baseline since a reset.
bool haveFallen(const ClientTraffic& counters, const NodeClientTraffic& baseline) {
  return counters.Up < baseline.Up || counters.Down < baseline.Down;
}

// A client's baseline is what his node had counted when he was last charged; he pays for what goes beyond it.
// Each reported client takes one of these ways: he was renewed there, he was reset there, he has gone on, or
// he is new. Whichever it is, the baseline then follows the node's counters, so that no byte is charged
// twice. Only while the node has yet to make a reset from here, the client has no baseline: what is counted
// before the reset vanishes, and he pays for all that comes after it.
class ClientPlanner {
 public:
  ClientPlanner(const MergeContext& context, const runtime::TrafficSnapshot& report, const ClientsView& view,
                MergePlan& plan)
      : context_(context), report_(report), view_(view), merge_(plan), there_(plan.There), here_(plan.Here) {
    for (const NodePendingReset& reset : here_.Resets) resets_.insert(reset.Email);
    dropMadeResets();
    for (const auto& [client, email] : here_.Clients)
      if (email && !client.IsBaseline && client.MayLackReset) resets_.insert(*email);
    const auto wasReported = [](const auto& client) { return client.Row.RowId || client.Row.IsBaseline; };
    if (std::ranges::none_of(here_.Clients, wasReported)) latestRow_ = 0;
    for (const auto& [client, email] : here_.Clients)
      if (client.RowId) latestRow_ = std::max(latestRow_.value_or(0), *client.RowId);
  }

  ClientsPlan Make() {
    for (const ReportedClient& reported : there_.Clients)
      if (reported.Row.Email.empty()) planDeleted(reported);
      else plan(reported);
    if (!view_.MayBeBehind) planGone();
    std::erase_if(here_.Rows, [this](const auto& row) { return isLeftToNode(row.second); });
    return std::move(plan_);
  }

  bool IsVisible() const { return isVisible_; }

 private:
  void dropMadeResets();
  void plan(const ReportedClient& reported);
  void planDeleted(const ReportedClient& reported);
  void planKnown(const ReportedClient& reported, ClientTraffic& row);
  bool lacksReset(const ReportedClient& reported, const ClientTraffic& row) const;
  const NodeClientTraffic* baselineOf(const ReportedClient& reported) const;
  NodeClientTraffic chargedBefore(const ReportedClient& reported, const InboundRow* home) const;
  static bool hasBegunAnew(const ClientTraffic& there, const NodeClientTraffic& baseline);
  bool isNewThere(const ReportedClient& reported, const InboundRow* home) const;
  bool isReset(const ClientTraffic& there, const NodeClientTraffic& baseline) const;
  bool isByOtherCalendar(const ReportedClient& reported) const;
  void takeReset(const ReportedClient& reported, ClientTraffic& row);
  void takeRenewal(const ReportedClient& reported, ClientTraffic& row);
  void takeAll(const ReportedClient& reported, const ClientTraffic& row);
  bool addGrowth(const ClientTraffic& there, const NodeClientTraffic& charged, ClientTraffic& row);
  void planNew(const ReportedClient& reported);
  static void takeEntry(const InboundRow& inbound, ClientTraffic& row);
  bool hasForgotten(const std::string& emailThere) const;
  void planGone();

  const InboundRow* homeOf(const ReportedClient& reported) const;
  bool isRenewed(const ReportedClient& reported, const ClientTraffic& row) const;
  void startHere(ClientTraffic& row);
  bool hasExpired(const ClientTraffic& row) const {
    return row.ExpiryTime > 0 && row.ExpiryTime <= context_.Latest;
  }
  std::string endThere(const ClientTraffic& reported, const ClientTraffic& row) const;
  bool isLeftToNode(const ClientTraffic& row) const;
  bool waitedThere(const InboundRow& home, const ClientTraffic& there);
  void follow(const ClientTraffic& there, const InboundRow& home, bool hasUsed, ClientTraffic& row);
  void setBaseline(const ReportedClient& reported);
  void save(const NodeClientTraffic& known, NodeClientTraffic next);

  const MergeContext& context_;
  const runtime::TrafficSnapshot& report_;
  const ClientsView& view_;
  const MergePlan& merge_;
  const NodeReport& there_;
  StoredNode& here_;
  ClientsPlan plan_;
  bool isVisible_ = false;
  std::unordered_set<std::string_view> resets_;  // clients whose reset the report may lack
  std::unordered_set<std::string_view> resetThere_;  // those whose reset is void
  std::optional<std::int64_t> latestRow_;  // the highest id of the node's rows as of the last look
  std::map<std::int64_t, SettingsDocument> seen_;  // see SettingsSeen; by inbound id, as far as needed
};

// Whom the node has reset by itself after a reset was due here pays for all that he has used since. An older
// node tells only of renewals, which have the date at which they were due, here and there. Of whoever has
// left the node, and isn't known there any more, somebody else may have the name by now.
void ClientPlanner::dropMadeResets() {
  if (here_.Resets.empty()) return;
  std::unordered_map<std::string_view, UnixMs> resetAt;
  for (const ReportedClient& client : there_.Clients) {
    resetAt[client.Row.Email] = client.Row.LastReset;
    if (!client.Known) continue;
    const NodeClientTraffic& known = client.Known->Row;
    const bool countsFromZero = !known.RowId && !known.IsBaseline && !report_.Mark;  // he is new there
    const std::int64_t seen = countsFromZero ? 0 : known.ResetCount.value_or(client.Row.ResetCount);
    if (client.Row.ResetCount <= seen) continue;
    for (const InboundRow* inbound : client.Inbounds)
      if (const json::object* entry = inbound->FindEntry(client.Row.Email))
        resetAt[client.Row.Email] = std::max(resetAt[client.Row.Email], DateOf(*entry));
  }
  for (const NodePendingReset& reset : here_.Resets) {
    const auto made = resetAt.find(reset.Email);
    const bool isVoid = made != resetAt.end() ? made->second >= reset.QueuedAt / 1'000'000
                                              : !here_.HasClient(reset.Email) && hasForgotten(reset.Email);
    if (!isVoid) continue;
    resets_.erase(reset.Email);
    resetThere_.insert(reset.Email);
    plan_.Void.push_back(reset);
  }
}

void ClientPlanner::plan(const ReportedClient& reported) {
  if (here_.IsForeign(reported.Row.Email)) return;  // what he uses is none of this panel's business
  const auto row = here_.Rows.find(reported.Row.Email);
  if (row != here_.Rows.end()) planKnown(reported, row->second);
  else if (homeOf(reported)) planNew(reported);
}

// Returns an inbound that tells about the client, or null.
const InboundRow* ClientPlanner::homeOf(const ReportedClient& reported) const {
  // A client that was deleted here may still be on the node.
  const auto isListed = [&](const InboundRow* inbound) {
    return !view_.MayBeBehind || inbound->Settings->FindClient(reported.Row.Email);
  };
  for (const InboundRow* inbound : reported.Inbounds)
    if (inbound->IsOpen && isListed(inbound)) return inbound;
  return nullptr;
}

// Nobody pays for him, but he must be found if somebody else gets his email.
void ClientPlanner::planDeleted(const ReportedClient& reported) {
  if (!reported.Known) return;
  NodeClientTraffic next = reported.Known->Row;
  next.Email = reported.EmailThere;
  next.RowId = reported.Row.Id;
  save(reported.Known->Row, std::move(next));
}

void ClientPlanner::save(const NodeClientTraffic& known, NodeClientTraffic next) {
  if (known == next) return;
  if (known.Email != next.Email) plan_.Gone.push_back(known);
  plan_.Seen.push_back(std::move(next));
}

void ClientPlanner::planKnown(const ReportedClient& reported, ClientTraffic& row) {
  const ClientTraffic& there = reported.Row;
  const InboundRow* home = homeOf(reported);
  if (home && view_.Newcomers.contains(row.Email)) return takeAll(reported, row);
  if (lacksReset(reported, row)) plan_.Unreset.push_back(row.Email);
  const NodeClientTraffic* baseline = baselineOf(reported);
  const bool isFollowed = baseline && home;
  if (isFollowed && isRenewed(reported, row)) return takeRenewal(reported, row);
  if (isFollowed && isReset(there, *baseline) && !isByOtherCalendar(reported))
    return takeReset(reported, row);
  const bool hasUsed = addGrowth(there, chargedBefore(reported, home), row);
  if (isFollowed) follow(there, *home, hasUsed, row);
  setBaseline(reported);
}

// Whether the node would end the client by what he doesn't pay for, as he was reset or has used it while the
// node was none of this panel's. Whoever is also on the node's own inbounds is left alone, as a reset would
// count there, too.
bool ClientPlanner::lacksReset(const ReportedClient& reported, const ClientTraffic& row) const {
  const ClientTraffic& there = reported.Row;
  const bool isFirstReport = !reported.Known || !reported.Known->Row.RowId;
  return report_.IsAddedAnew && isFirstReport && !report_.OthersClients.contains(reported.EmailThere) &&
         store::UsedTraffic(there.Up, there.Down) > store::UsedTraffic(row.Up, row.Down);
}

// Returns null if his node has yet to make a reset, or has never reported him.
const NodeClientTraffic* ClientPlanner::baselineOf(const ReportedClient& reported) const {
  const bool isAny =
      reported.Known && reported.Known->Row.IsBaseline && !resets_.contains(reported.Row.Email);
  return isAny ? &reported.Known->Row : nullptr;
}

// Returns what the node had counted for which he has paid, or need not pay.
NodeClientTraffic ClientPlanner::chargedBefore(const ReportedClient& reported, const InboundRow* home) const {
  const ClientTraffic& there = reported.Row;
  const NodeClientTraffic all{.Up = there.Up, .Down = there.Down}, nothing;
  const NodeClientTraffic* baseline = baselineOf(reported);
  const bool isOtherRow = !baseline || (baseline->RowId && *baseline->RowId != there.Id);
  if (isOtherRow && HasImportedCounters(there)) return all;
  if (baseline)
    return hasBegunAnew(there, *baseline) || (home && isReset(there, *baseline)) ? nothing : *baseline;
  const bool hasBegun = resetThere_.contains(there.Email) || isNewThere(reported, home);
  return hasBegun && !resets_.contains(there.Email) ? nothing : all;
}

// Whether the node has renewed the client for itself, or got it anew.
bool ClientPlanner::hasBegunAnew(const ClientTraffic& there, const NodeClientTraffic& baseline) {
  return (baseline.ResetCount && *baseline.ResetCount < there.ResetCount) ||
         (baseline.RowId && *baseline.RowId != there.Id);
}

// Whether another master has reset the client, or the node's operator: nothing else lowers its counters,
// except perhaps a push of this panel to an older node, which doesn't date resets.
bool ClientPlanner::isReset(const ClientTraffic& there, const NodeClientTraffic& baseline) const {
  const bool mayBePush = context_.Reconciled && context_.Reconciled->HasPushed && !there.LastReset;
  return baseline.RowId && !baseline.MayLackReset && !mayBePush && !hasBegunAnew(there, baseline) &&
         haveFallen(there, baseline) && !view_.CountedElsewhere.contains(there.Email);
}

// Whether a reset may have been made because a day or month has ended there, but not here. This panel makes
// such resets by its own calendar.
bool ClientPlanner::isByOtherCalendar(const ReportedClient& reported) const {
  return here_.Node.HasOtherCalendar &&
         std::ranges::any_of(reported.Inbounds, [&](const InboundRow* inbound) {
           const json::object* entry = inbound->FindEntry(reported.Row.Email);
           const std::string own(entry ? FindText(*entry, "trafficReset") : "");
           const auto isSet = [](const std::string& policy) { return !policy.empty() && policy != "never"; };
           return isSet(inbound->There->TrafficReset) || isSet(own);
         });
}

// Whether the node has got the client from this panel since the last look. The ids of its rows only grow.
// What a client has used on inbounds of the node's own isn't this panel's business, but an older copy of its
// database may lack its inbounds. Whom somebody else has put on the node may have been imported there, with
// what he has used here: nodes too old for marks don't tell.
bool ClientPlanner::isNewThere(const ReportedClient& reported, const InboundRow* home) const {
  const bool tellsImports = report_.Mark.has_value();
  const bool isClear = tellsImports || report_.MayKnowMore || here_.HasClient(reported.Row.Email);
  const bool isNewRow = latestRow_ && reported.Row.Id > *latestRow_ && !report_.IsAddedAnew;
  return isNewRow && !report_.OthersClients.contains(reported.EmailThere) &&
         (reported.Known || ((home || report_.MayBeForOlderCopy) && isClear));
}

// What was charged for this node before the reset doesn't count any more.
void ClientPlanner::takeReset(const ReportedClient& reported, ClientTraffic& row) {
  const ClientTraffic& there = reported.Row;
  const NodeClientTraffic& baseline = reported.Known->Row;
  if (!row.Enable && !IsSwitchedOff(row) && hasSpent(row, row.Up, row.Down)) {
    row.Enable = true;
    row.EndedBy.clear();
    plan_.Admitted.push_back({.Email = row.Email, .ExpiryTime = row.ExpiryTime, .Enable = true});
  }
  row.Up = std::max<std::int64_t>(row.Up - baseline.Up, 0) + there.Up;
  row.Down = std::max<std::int64_t>(row.Down - baseline.Down, 0) + there.Down;
  row.LastOnline = std::max(row.LastOnline, there.LastOnline);
  takeAll(reported, row);
}

// The node may have counted fewer renewals than this panel, as it got him later. If it has counted more, it
// was told this panel's count and has gone on from there. Only an older node isn't told.
void ClientPlanner::takeRenewal(const ReportedClient& reported, ClientTraffic& row) {
  const ClientTraffic& there = reported.Row;
  const std::int64_t since = there.ResetCount - reported.Known->Row.ResetCount.value_or(there.ResetCount);
  const bool isAhead = report_.Mark && there.ResetCount > row.ResetCount;
  row.ResetCount = isAhead ? there.ResetCount : std::max(row.ResetCount + since, there.ResetCount);
  const auto take = [&](auto... members) { ((row.*members = there.*members), ...); };
  using T = ClientTraffic;
  take(&T::Up, &T::Down, &T::Enable, &T::EndedBy, &T::ExpiryTime, &T::LastOnline);
  row.SwitchedOff &= !row.Enable;
  takeAll(reported, row);
}

void ClientPlanner::takeAll(const ReportedClient& reported, const ClientTraffic& row) {
  plan_.Renewed.push_back(row);
  isVisible_ = true;
  setBaseline(reported);
}

// Charges what the node has counted beyond `charged`. Returns whether that is anything.
bool ClientPlanner::addGrowth(const ClientTraffic& there, const NodeClientTraffic& charged,
                              ClientTraffic& row) {
  ClientTraffic grown{.Email = row.Email, .LastOnline = there.LastOnline};
  if (!view_.CountedElsewhere.contains(row.Email)) {
    grown.Up = std::max<std::int64_t>(there.Up - charged.Up, 0);
    grown.Down = std::max<std::int64_t>(there.Down - charged.Down, 0);
  }
  row.Up = store::UsedTraffic(row.Up, grown.Up);
  row.Down = store::UsedTraffic(row.Down, grown.Down);
  const bool hasUsed = grown.Up || grown.Down;
  if (hasUsed || there.LastOnline > row.LastOnline) plan_.Grown.push_back(std::move(grown));
  return hasUsed;
}

// Whether the node has renewed the client. One whose clock is ahead renews clients too early, and for itself
// only.
bool ClientPlanner::isRenewed(const ReportedClient& reported, const ClientTraffic& row) const {
  const ClientTraffic& there = reported.Row;
  if (!here_.IsRenewedByNodes(row.Email) || !HasRenewalsLeft(row) || row.ExpiryTime <= 0 ||
      there.ExpiryTime <= row.ExpiryTime || row.ExpiryTime > context_.Latest + clockTolerance)
    return false;
  const NodeClientTraffic& baseline = reported.Known->Row;
  return row.ResetCount < there.ResetCount || hasBegunAnew(there, baseline) || haveFallen(there, baseline);
}

// A node whose clock is in doubt begins nobody's time, however much he uses there.
void ClientPlanner::startHere(ClientTraffic& row) {
  if (context_.Now != context_.Latest) return;  // nor does this panel
  row.ExpiryTime = context_.Now + std::min(-row.ExpiryTime, LatestRenewal);
  plan_.Started.push_back({.Email = row.Email, .ExpiryTime = row.ExpiryTime});
}

// Whether the node had this time of his when last seen. What he had used before that doesn't begin it.
bool ClientPlanner::waitedThere(const InboundRow& home, const ClientTraffic& there) {
  auto seen = seen_.find(home.Id);
  if (seen == seen_.end()) seen = seen_.emplace(home.Id, SettingsSeen(home, merge_)).first;
  const json::object* entry = seen->second.FindClient(there.Email);
  return entry && IntegerOf(At(*entry, "expiryTime")) == there.ExpiryTime;
}

// Returns by which limit the node has ended the client, or "". A node that disables a client within its
// limits is behind this panel, which may have raised them.
std::string ClientPlanner::endThere(const ClientTraffic& there, const ClientTraffic& row) const {
  if (there.Enable) return "";
  if (hasExpired(row)) return EndedByExpiry;
  return hasSpent(row, row.Up, row.Down) || hasSpent(row, there.Up, there.Down) ? EndedByQuota : "";
}

// Takes over that he has ended, and begins his time if the node hasn't. What has changed there of his terms
// is taken over already.
void ClientPlanner::follow(const ClientTraffic& there, const InboundRow& home, bool hasUsed,
                           ClientTraffic& row) {
  if (row.ExpiryTime < 0 && there.ExpiryTime < 0 && hasUsed && waitedThere(home, there)) startHere(row);
  std::string end = here_.IsShared(row.Email) ? "" : endThere(there, row);
  if (end.empty() || !row.Enable) return;
  row.Enable = false;
  row.EndedBy = std::move(end);
  plan_.Limited.push_back(row);
  isVisible_ = true;
}

void ClientPlanner::setBaseline(const ReportedClient& reported) {
  const ClientTraffic& there = reported.Row;
  const NodeClientTraffic* known = reported.Known ? &reported.Known->Row : nullptr;
  const auto row = here_.Rows.find(there.Email);
  NodeClientTraffic next{.Id = known ? known->Id : 0,
                         .NodeId = context_.NodeId,
                         .Email = reported.EmailThere,
                         .ClientId = row == here_.Rows.end() ? 0 : row->second.Id,
                         .RowId = there.Id,
                         .Up = there.Up,
                         .Down = there.Down,
                         .ResetCount = there.ResetCount};
  next.IsBaseline = !resets_.contains(there.Email);
  next.MayLackReset = !next.IsBaseline && known && !known->IsBaseline && known->MayLackReset;
  if (!known) return plan_.Seen.push_back(std::move(next));
  next.CreatedAt = known->CreatedAt;
  if (const auto moved = view_.Moved.find(known->Id); moved != view_.Moved.end()) next.Moved = moved->second;
  save(*known, std::move(next));
}

// The client may be one that was renamed there and changed here.
void ClientPlanner::takeEntry(const InboundRow& inbound, ClientTraffic& row) {
  const json::object* entry = inbound.Settings->FindClient(row.Email);
  const auto client = entry ? FromJson<Client>(*entry) : Fail("no entry");
  if (client) CopyLimits(*client, row);
}

// Ann is new here. What she has used on the node counts if she has only come there since the last look, if
// she was imported there, or if this panel may have had her before. Otherwise she pays only for what she uses
// from now on.
void ClientPlanner::planNew(const ReportedClient& reported) {
  const InboundRow& home = *homeOf(reported);
  ClientTraffic row = reported.Row;
  row.InboundId = home.Id;
  if (view_.MayBeBehind) takeEntry(home, row);
  const bool bringsTraffic = report_.MayKnowMore || HasImportedCounters(row) || isNewThere(reported, &home);
  if (!bringsTraffic || view_.CountedElsewhere.contains(row.Email)) row.Up = row.Down = 0;
  plan_.New.push_back(row);
  setBaseline(reported);
  here_.Rows.emplace(row.Email, row);
  isVisible_ = true;
}

// Whether the node has forgotten whoever isn't in its report. It tells of those who have left beside any of
// its inbounds, and counts on if they come back within 15 minutes.
bool ClientPlanner::hasForgotten(const std::string& emailThere) const {
  return !there_.Inbounds.empty() || report_.OthersClients.contains(emailThere);
}

// Whom the node reports no more, though it has told all about his inbounds.
void ClientPlanner::planGone() {
  std::unordered_set<const store::NodeClient*> present;
  for (const ReportedClient& client : there_.Clients) present.insert(client.Known);
  std::unordered_set<std::int64_t> open;
  for (const InboundRow& inbound : there_.Inbounds)
    if (inbound.IsOpen) open.insert(inbound.Id);
  std::unordered_set<std::string_view> hidden;  // the clients of inbounds of which nothing is known
  for (const auto& [inboundId, attached] : here_.Attached)
    if (!open.contains(inboundId)) hidden.insert(attached.begin(), attached.end());
  for (const store::NodeClient& client : here_.Clients) {
    if (present.contains(&client) || hidden.contains(client.Email.value_or("")) ||
        !hasForgotten(client.Row.Email))
      continue;
    plan_.Gone.push_back(client.Row);
    isVisible_ = true;
  }
}

// Foreign clients are none of this panel's business, and an expired one is about to be renewed by the node.
bool ClientPlanner::isLeftToNode(const ClientTraffic& row) const {
  const bool isDue = hasExpired(row) && HasRenewalsLeft(row) && here_.IsRenewedByNodes(row.Email);
  return isDue || here_.IsForeign(row.Email);
}

}  // namespace

bool ClientsPlan::IsEmpty() const {
  return OnlyCounts() && Grown.empty() && Seen.empty() && Void.empty() && Unreset.empty();
}

bool ClientsPlan::OnlyCounts() const {
  return Limited.empty() && Renewed.empty() && New.empty() && Started.empty() && Gone.empty();
}

ClientsPlan PlanClients(const MergeContext& context, const runtime::TrafficSnapshot& report,
                        const ClientsView& view, MergePlan& plan) {
  ClientPlanner planner(context, report, view, plan);
  ClientsPlan clients = planner.Make();
  plan.IsVisible |= planner.IsVisible();
  return clients;
}

}  // namespace nodes
