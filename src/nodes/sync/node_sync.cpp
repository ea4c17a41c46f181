/*
 * Carries out a sync run for one node, strictly in order under that node's turn. A merge fetches
 * the report, drops what this panel doesn't manage, has it checked and hands it to the Merger;
 * reconcile pushes local changes in between. A run has up to two merges: the first only if there
 * is a new local change or an old undelivered reset, the second after the push and the resets.
 * What the latest reconcile came to is kept in reconciledAt_ from run to run, and decides whether
 * the next one looks before it pushes. The calendar, client addresses and global traffic follow
 * only after a successful last merge.
 */
#include "nodes/sync/node_sync.h"

#include "base/logging/logger.h"
#include "base/maps.h"
#include "base/threads/panic.h"
#include "db/record.h"
#include "nodes/selection.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/pending.h"
#include "store/nodes/reports.h"
#include "store/nodes/rows.h"
#include "store/nodes/sync_marks.h"
#include "store/traffic/masters.h"

namespace nodes {
namespace {

// Stored in place of a ConfigDirtyAt. As it differs from the time of a real change, the next run
// takes the change for a new one and merges before it pushes again.
constexpr UnixMs refused = 0;  // see reconciledAt_
constexpr const char* incomplete = ", continuing with traffic pull";

// Returns whether the step succeeded. `step` begins a sentence that ends with the node's name.
template <class T>
bool logged(const char* step, const Node& node, const Result<T>& done, const char* rest = "") {
  // `rest` goes between "failed" and the error, so a failed reconcile reads "reconcile for X
  // failed, continuing with traffic pull: ...".
  if (!done)
    logger::Warning("node traffic sync: {} {} failed{}: {}", step, node.Name, rest, done.error().Text);
  return done.has_value();
}

// An older panel lacks some routes, which is no news.
template <class T>
bool lacksRoute(const Node& node, const char* route, const Result<T>& done) {
  // Only this one error is swallowed. On false the caller still has to log the result, which may
  // be a success or another failure.
  if (done || !done.error().Is(runtime::NodeLacksRoute)) return false;
  logger::Debug("node traffic sync: node {} has no {} endpoint (old build)", node.Name, route);
  return true;
}

// An email that is on several inbounds of the node is kept once; merge() moves the entries out of
// each inbound's set instead of copying them.
Result<std::unordered_set<std::string>> hostedEmails(db::Handle& handle, std::int64_t nodeId) {
  std::unordered_set<std::string> hosted;
  for (auto& [inboundId, emails] : TRY(store::AttachmentsOfNode(handle, nodeId))) hosted.merge(emails);
  return hosted;
}

// Drops the clients that aren't on the node's inbounds: it may have others with the same emails.
template <class Record>
Result<std::vector<Record>> keepHosted(db::Handle& handle, std::int64_t nodeId, std::string Record::*email,
                                       Result<std::vector<Record>> records) {
  // Passes a failed fetch or load on unchanged, before the attachments are read, so that callers
  // can wrap a call directly and log its error once.
  TRY(records);
  const auto hosted = TRY(hostedEmails(handle, nodeId));
  std::erase_if(*records, [&](const Record& record) { return !hosted.contains(record.*email); });
  return records;
}

// Drops the inbounds that this panel doesn't manage. One that the node's operator has renamed stays selected,
// and one that isn't selected any more is managed until it is deleted here: its clients would have no quota.
Result<void> keepSelected(db::Handle& handle, store::Writer& writer, const Node& node,
                          runtime::TrafficSnapshot& snapshot) {
  const Selection selection(node);
  if (selection.IsEverything()) return {};
  const auto seen = TRY(store::SeenTags(handle, node.Id));
  const auto stored = TRY(store::SeenIdsOfStored(handle, node.Id));
  // Looks up by the id on the node, which outlives a rename. If "a" is selected and inbound 7,
  // last seen as "a", now reports "b", then "b" isn't managed but "a" is, so the inbound stays.
  const auto isRenamed = [&](const Inbound& inbound) {
    const auto known = seen.find(inbound.Id);
    return known != seen.end() && selection.Manages(known->second);
  };
  std::vector<std::string> renamed;
  std::vector<ClientTraffic> leavers;
  std::erase_if(snapshot.Inbounds, [&](const Inbound& inbound) {
    if (selection.Manages(inbound.Tag)) return false;
    // Must come before the look into `stored`: a renamed inbound is usually stored too, and would
    // then be kept without its new tag being allowed below.
    if (isRenamed(inbound)) {
      renamed.push_back(inbound.Tag);
      return false;
    }
    // No longer selected but still stored here: it stays in the report, and its tag isn't added to
    // the selection.
    if (stored.contains(inbound.Id)) return false;
    // Clients of a dropped inbound are split. Those attached to it are noted as belonging to
    // others; the rest are only statistics without an attachment, and are saved for the inbounds
    // that remain.
    for (const ClientTraffic& client : inbound.ClientStats)
      if (IsAttached(client)) snapshot.OthersClients.insert(client.Email);
      else leavers.push_back(client);
    return true;
  });
  // The statistics need some inbound to travel with, so the first that is left carries them. If
  // none is left, they are dropped.
  if (!snapshot.Inbounds.empty())
    std::ranges::move(leavers, std::back_inserter(snapshot.Inbounds.front().ClientStats));
  if (renamed.empty()) return {};
  // All new tags are allowed in one write. A failure here fails the whole fetch, so the report
  // isn't merged.
  return writer.Run([&](store::Write& write) -> Result<void> {
    for (const std::string& tag : renamed) TRY(store::EnsureInboundTagAllowed(write, node.Id, tag));
    return {};
  });
}

}  // namespace

NodeSync::Outcome NodeSync::Run(const Context& context, std::int64_t nodeId, Due due) {
  Outcome outcome;
  // `outcome` is assigned only when run() returns, so a panic halfway yields an empty outcome,
  // even if a merge had already succeeded.
  const auto panic = CatchPanic([&] { outcome = run(context, nodeId, due); });
  if (!panic) return outcome;
  logger::Error("panic in node-traffic-sync:{}: {} | {}", nodeId, panic->Text, panic->Stack);
  sources_.States.Failed(nodeId, panic->Text);
  sources_.Online.ClearNodeOnlineClients(nodeId);
  return {};
}

NodeSync::Outcome NodeSync::run(const Context& context, std::int64_t nodeId, Due due) {
  Outcome outcome;
  // Held until the function returns. The node is read after this, so the row shows what the
  // previous run has left, such as a cleared ConfigDirty.
  const auto turn = turns_.Take({nodeId});
  const auto node = store::GetNode(sources_.Database, nodeId);
  if (!node || !node->Enable || node->Status != "online") return outcome;
  const auto remote = sources_.Router.RemoteFor(nodeId);
  if (!remote) {
    logger::Warning("node traffic sync: remote lookup failed for {}: {}", node->Name, remote.error().Text);
    return outcome;
  }
  if (!HaveSameAddress((*remote)->Node(), *node)) return outcome;  // changed just now

  const std::optional<UnixMs> reconciledAt = latestReconcile(nodeId);
  // With ConfigDirtyAt 500 and a reconcile noted at 500, the change isn't new: it is pushed again
  // if still dirty, but without a merge first. A later change at 600, a refused push (0) or no
  // reconcile yet (nullopt) all make it new.
  const bool isNewChange = node->ConfigDirty && reconciledAt != node->ConfigDirtyAt;
  const bool mustLook = isNewChange || hasOldResets(*node);
  // Where a shop changes clients every second, a push would always find another state than was reported.
  std::optional<runtime::Remote::Hold> hold;
  if (reconciledAt == refused) hold.emplace(**remote, context);
  // After a restore, until what the node knows has been merged.
  const auto isBehind = [&] {
    const auto marks = store::FindOutdatedMarks(sources_.Database, nodeId);
    return marks && *marks;
  };
  // The marks are read only if a merge follows. If that merge brings this panel up to date, the
  // run ends before the push; reconciledAt_ is untouched, so the next run looks again and then
  // pushes.
  const bool wasBehind = mustLook && isBehind();
  // Only NoAnswer ends the run here. After a merge that Failed, the reconcile and the second merge
  // are still tried.
  const bool isSeen = !mustLook || merge(context, *node, **remote, {}, outcome) != Progress::NoAnswer;
  if (!isSeen) {
    sources_.Online.ClearNodeOnlineClients(nodeId);
    return outcome;
  }
  // The charge first goes by what was learnt, or whoever has paid since the backup would be cut off here.
  if (wasBehind && !isBehind()) return outcome;
  // Already taken above if the last push was refused; then it spans the first merge as well as the
  // push.
  if (!hold) hold.emplace(**remote, context);
  const PushState pushed = reconcile(*hold, context, *node, **remote, outcome);
  // Only the reconcile needs the hold. Without this line it would last through the resets, the
  // second report and all exchanges below.
  hold.reset();
  deliverResets(context, **remote);
  // Stricter than after the first merge: Failed ends the run too, as the exchanges below go by the
  // clients and inbounds stored here.
  if (merge(context, *node, **remote, pushed, outcome) != Progress::Merged) {
    sources_.Online.ClearNodeOnlineClients(nodeId);
    return outcome;
  }
  tellCalendar(context, *node, **remote);
  if (due.ClientIps) exchangeClientIps(context, *node, **remote);
  if (due.GlobalTraffic) pushGlobalTraffic(context, *node, **remote);
  return outcome;
}

std::optional<UnixMs> NodeSync::latestReconcile(std::int64_t nodeId) {
  const LockGuard lock(mutex_);
  return ValueIn(reconciledAt_, nodeId);
}

// Whether the node may have made a reset by itself. To make it again would forgive the client what he has
// used there since.
bool NodeSync::hasOldResets(const Node& node) const {
  // With the clock at 1000 and a patience of 300, resets from before 700 count as old. If the
  // lookup fails, the answer is no.
  const auto hasOld = store::HasResetsBefore(sources_.Database, node.Id, clock_() - runtime::ResetPatience);
  return logged("look for resets of", node, hasOld) && *hasOld;
}

// What this panel has changed ------------------------------------------------------------------------------

PushState NodeSync::reconcile(const runtime::Remote::Hold& hold, const Context& context, const Node& node,
                              runtime::Remote& remote, Outcome& outcome) {
  PushState pushed{.DirtyAt = node.ConfigDirtyAt};
  // ConfigDirty alone decides whether to push, not whether the change is new. Inbounds that were
  // refused are therefore tried again at every run.
  if (!node.ConfigDirty) return pushed;
  auto reconciled = ReconcileNode(hold, context, sources_.Database, sources_.Writer, remote, node);
  // reconciledAt_ keeps its old value, so a new change still counts as new at the next run.
  if (!logged("reconcile for", node, reconciled, incomplete)) return pushed;
  {
    const LockGuard lock(mutex_);
    // For a change at 500, this stores 500, or 0 if the push was overtaken. Refusals also store
    // 500: the node stays dirty, but needs no merge before the next push.
    reconciledAt_[node.Id] = reconciled->IsOvertaken ? refused : node.ConfigDirtyAt;
  }
  outcome.IsVisible |= reconciled->HasPushed;
  noteRefusals(node, *reconciled);
  if (reconciled->Refusals.empty() && !reconciled->IsOvertaken) {
    // Passes the ConfigDirtyAt read at the start of the run, as only changes up to then are known
    // to be in this push.
    const auto cleared = sources_.Writer.Run(
        [&](store::Write& write) { return store::ClearNodeDirty(write, node.Id, node.ConfigDirtyAt); });
    logged("clear dirty for", node, cleared);
  }
  // Moves the result away, so everything that reads `reconciled` has to stand above.
  pushed.Reconciled = *std::move(reconciled);
  return pushed;
}

// A node that refuses an inbound does so at every run, until an operator does something about it.
void NodeSync::noteRefusals(const Node& node, const Reconciled& reconciled) {
  if (sources_.States.SetRefusals(node.Id, reconciled.Reasons))
    logged("reconcile for", node, Combine(reconciled.Refusals), incomplete);
}

void NodeSync::deliverResets(const Context& context, runtime::Remote& remote) {
  logged("reset delivery to", remote.Node(),
         sources_.Resets.DeliverNodeResets(context, remote.Node().Id, remote), ", retrying next tick");
}

// What the node reports ------------------------------------------------------------------------------------

NodeSync::Progress NodeSync::merge(const Context& context, const Node& node, runtime::Remote& remote,
                                   const PushState& pushed, Outcome& outcome) {
  logged("begin after the resets of", node,
         store::CountFromMadeResets(sources_.Database, sources_.Writer, node.Id));
  // Taken before the request, so that whatever happens while the node answers counts as later than
  // the report.
  const UnixMs askedAt = clock_();
  sources_.States.Ask(node.Id, askedAt);
  auto snapshot = fetch(context, node, remote);
  if (!snapshot) sources_.States.Failed(node.Id, snapshot.error().Text, !remote.IsSilent());
  if (!logged("fetch from", node, snapshot)) return Progress::NoAnswer;
  snapshot->AskedAt = askedAt;
  // An unfit report counts as NoAnswer: nothing of it is merged, and if it is the first of the
  // run, nothing is pushed either.
  const auto fits = sources_.Copies.Check(runtime::Hurried(context, snapshot->Room), node, remote, *snapshot);
  if (!fits) sources_.States.Failed(node.Id, fits.error().Text);
  if (!logged("use the report of", node, fits)) return Progress::NoAnswer;
  // Assigned, not appended: the second merge of a run replaces what the first one found.
  outcome.ActiveEmails = snapshot->OnlineEmails;
  for (const auto& [guid, emails] : snapshot->OnlineTree)
    outcome.ActiveEmails.insert(outcome.ActiveEmails.end(), emails.begin(), emails.end());
  if (!snapshot->MayKnowMore) return take(context, node, remote, *snapshot, pushed, outcome);
  // turns_ only separates runs of the same node; this lock makes different nodes wait for each
  // other, through both the merge and the marking in take().
  const LockGuard lock(firstMerges_);
  return take(context, node, remote, *snapshot, pushed, outcome);
}

NodeSync::Progress NodeSync::take(const Context& context, const Node& node, runtime::Remote& remote,
                                  const runtime::TrafficSnapshot& snapshot, const PushState& pushed,
                                  Outcome& outcome) {
  const auto merged = sources_.Merger.SetRemoteTraffic(remote, snapshot, pushed);
  if (!merged && merged.error().Is(db::NotFound)) return Progress::Failed;  // deleted meanwhile
  if (!merged) sources_.States.Failed(node.Id, merged.error().Text);
  if (!logged("merge for", node, merged)) {
    // Clients from a report that wasn't merged must not pass for active.
    outcome.ActiveEmails.clear();
    return Progress::Failed;
  }
  sources_.States.Reported(node.Id);
  outcome.IsVisible |= merged->IsVisible;
  outcome.IsMerged = true;
  // A push changes the node even where the merge finds nothing new here, so either one counts as a
  // change when the mark is renewed.
  const bool hasPushed = pushed.Reconciled && pushed.Reconciled->HasPushed;
  logged("mark", node,
         sources_.Copies.Renew(runtime::Hurried(context, snapshot.Room), remote, snapshot,
                               merged->HasChanged || hasPushed));
  return Progress::Merged;
}

Result<runtime::TrafficSnapshot> NodeSync::fetch(const Context& context, const Node& node,
                                                 runtime::Remote& remote) {
  // The panel's GUID is read first; without it the node isn't asked at all.
  auto snapshot = TRY(remote.FetchTrafficSnapshot(context, TRY(sources_.Settings.GetPanelGuid())));
  TRY(keepSelected(sources_.Database, sources_.Writer, node, snapshot));
  // Runs after keepSelected, so inbounds that aren't managed don't cause a request for host
  // groups. A failed check counts as no; failed groups leave the report usable without them.
  const auto hasNew = sources_.Merger.SnapshotHasUnadoptedInbounds(node.Id, snapshot);
  logged("unadopted-inbound check for", node, hasNew);
  if (!hasNew.value_or(false)) return snapshot;
  auto groups = remote.FetchHostGroups(runtime::Hurried(context, snapshot.Room));
  if (groups) snapshot.HostGroups = *std::move(groups);
  else
    logger::Debug("node traffic sync: fetch host groups from {} failed: {}", node.Name, groups.error().Text);
  return snapshot;
}

// What panels tell each other now and then -----------------------------------------------------------------

void NodeSync::tellCalendar(const Context& context, const Node& node, runtime::Remote& remote) {
  const std::string guid = sources_.Settings.GetPanelGuid().value_or("");
  if (!guid.empty())
    logged("tell the calendar to", node, sources_.Calendars.Tell(context, node, remote, guid, clock_()));
}

void NodeSync::exchangeClientIps(const Context& context, const Node& node, runtime::Remote& remote) {
  // Applied in both directions: neither the node's addresses nor those stored here pass for
  // clients that aren't on its inbounds.
  const auto ofHosted = [&](auto ips) {
    return keepHosted(sources_.Database, node.Id, &InboundClientIps::ClientEmail, std::move(ips));
  };
  auto there = ofHosted(remote.FetchAllClientIps(context));
  if (logged("fetch client ips from", node, there) && !there->empty())
    logged("merge client ips from", node,
           store::MergeInboundClientIps(sources_.Database, *std::move(there), clock_()));
  // Loaded after the merge above, so that what the node has just told is included. A failed fetch
  // doesn't prevent the push.
  const auto here = ofHosted(store::GetNodeInboundClientIps(sources_.Database, node.Id));
  if (!logged("load client ips for push to", node, here)) return;
  if (!here->empty()) logged("push client ips to", node, remote.PushAllClientIps(context, *here));
  fetchClientIpsByGuid(context, node, remote);
}

void NodeSync::fetchClientIpsByGuid(const Context& context, const Node& node, runtime::Remote& remote) {
  const auto ips = remote.FetchClientIpsByGuid(context);
  if (lacksRoute(node, "client-IP attribution", ips)) return;
  if (ips) logged("merge client ip attribution from", node, mergeClientIpsByGuid(node, *ips));
  else
    logger::Debug("node traffic sync: fetch client ip attribution from {} failed: {}", node.Name,
                  ips.error().Text);
}

// A node's own addresses are filed like its clients, under a key that no other node has. Only those of its
// clients count, as seen by the panels from which it has its inbounds.
Result<void> NodeSync::mergeClientIpsByGuid(const Node& node, const store::ClientIpsByGuid& ips) {
  const std::vector<Node> nodes = TRY(store::GetNodes(sources_.Database));
  const std::string ownGuid = TRY(sources_.Settings.GetPanelGuid());
  const std::string key = EffectiveNodeGuid(node, AmbiguousNodeGuids(nodes, ownGuid));
  const auto hosted = TRY(hostedEmails(sources_.Database, node.Id));
  // Begins with the node's own key and adds the origins of its inbounds; reports about other
  // panels are skipped.
  std::set<std::string> panels{key};
  for (store::NodeInbound& inbound : TRY(store::GetInboundsOfNode(sources_.Database, node.Id)))
    panels.insert(std::move(inbound.OriginNodeGuid));
  for (const auto& [guid, clients] : ips) {
    // The node names itself by its own GUID, which may be ambiguous, so that one is replaced by
    // the key. Other GUIDs stay: "g2" counts only if an inbound of this node has "g2" as its
    // origin.
    const std::string& panel = guid == node.Guid ? key : guid;
    if (!panels.contains(panel)) continue;
    store::ClientIpsByEmail known;
    for (const auto& [email, entries] : clients)
      if (hosted.contains(email)) known.emplace(email, entries);
    TRY(store::RecordLocalClientIps(sources_.Database, panel, known, clock_()));
  }
  return {};
}

void NodeSync::pushGlobalTraffic(const Context& context, const Node& node, runtime::Remote& remote) {
  const std::string guid = sources_.Settings.GetPanelGuid().value_or("");
  if (guid.empty()) return;
  const auto traffics = keepHosted(sources_.Database, node.Id, &ClientGlobalTraffic::Email,
                                   store::GetNodeClientTraffics(sources_.Database, node.Id, clock_()));
  if (!logged("load globals for", node, traffics) || traffics->empty()) return;
  const auto pushed = remote.PushGlobalClientTraffics(context, guid, *traffics);
  // The missing route is looked for first, or an older node would cause a warning at each push.
  if (!lacksRoute(node, "global-traffic", pushed)) logged("push globals to", node, pushed);
}

}  // namespace nodes
