// Compares what a node reports with what this panel stores, and plans how to merge the report.
//
// The node's view of its inbounds and clients is taken over. What was changed here and has yet to reach the
// node is put on top of it. docs/node-sync.md tells who wins where both sides have changed something.
//
// A plan is made without the writer, and is empty if nothing has changed. It refers to the report, and owns
// all the rest.
#pragma once

#include "changes/traffic/lifecycle.h"
#include "nodes/sync/people.h"
#include "nodes/sync/reconcile.h"
#include "nodes/sync/report.h"
#include "nodes/sync/stored_node.h"
#include "store/directory/sync.h"
#include "store/traffic/limits.h"

namespace nodes {

// Changes the clients' entries of one inbound to those in its row, or takes over a new inbound with them.
struct EntriesPlan {
  InboundRow* Inbound = nullptr;  // in the same plan
  store::ClientTables::Delta Delta;
  std::vector<changes::ClientValues> Common;  // what the clients' entries on other inbounds get, too
  std::vector<std::string> Emptied;  // clients whose entries have lost a value, such as their group
  std::set<std::string> LeftGroups;  // by clients who are in another group now, or in none
};

struct ClientsPlan {
  std::vector<ClientTraffic> Grown;  // Up and Down are what is to be added
  std::vector<ClientTraffic> Limited;  // as the node has ended them
  std::vector<ClientTraffic> Renewed;
  std::vector<ClientTraffic> New;
  std::vector<changes::ClientState> Admitted;  // clients whose quota another panel has reset
  std::vector<store::ClientLimits> Started;  // clients whose time has begun with what they used on this node
  std::vector<NodeClientTraffic> Seen;  // as the node has them
  std::vector<NodeClientTraffic> Gone;  // whom it has no more, or under another email
  std::vector<NodePendingReset> Void;  // resets that the node need not make any more
  std::vector<std::string> Unreset;  // clients whom the node counts more than this panel

  bool IsEmpty() const;
  bool OnlyCounts() const;
};

struct PushedInbound {
  ::Inbound Inbound;
  std::string TagThere;
};

struct MergePlan {
  bool IsEmpty() const;

  // Whether it does nothing but add traffic.
  bool OnlyCounts() const;

  // Whether it does nothing but add traffic, and note what the node has.
  bool OnlyNotes() const;

  StoredNode Here;  // as it was read, but with the clients' rows as they are to be stored
  NodeReport There;
  std::vector<std::string> Joining;  // clients that are to be attached, and that no other panel serves

  nodes::People People;  // those in Renamed are to be renamed here before the merge
  bool LacksRenewals = false;  // of clients whom this panel renews; to be made up for before the merge

  std::vector<Inbound> Inbounds;  // stored ones with new values
  std::vector<EntriesPlan> NewInbounds;
  std::vector<Inbound> VanishedInbounds;
  std::vector<EntriesPlan> Entries;
  ClientsPlan Clients;
  std::vector<changes::ClientState> States;  // to be taken over, also on the inbounds of other panels
  std::vector<changes::ClientValues> Left;  // new values there of clients who have left the inbound here
  std::vector<SeenInbound> Seen;
  std::vector<std::int64_t> Unseen;  // ids here of inbounds that the node has no more

  std::vector<std::int64_t> Unpushed;  // ids here of inbounds that the node must get again
  std::vector<PushedInbound> Pushed;  // inbounds that will be stored exactly as the node has them

  std::vector<std::string> Differences;  // from this panel's values, as keys of MergeContext::Corrected
  bool IsVisible = false;  // open pages must load their data again
};

// What is known beside the report and the database.
struct MergeContext {
  // Whether the inbound is still out of step after the reconcile.
  bool IsPending(std::int64_t inboundId) const {
    return Reconciled && Reconciled->Pending.contains(inboundId);
  }

  std::int64_t NodeId = 0;
  std::string OwnGuid;
  UnixMs Now = 0;
  UnixMs Latest = 0;  // see Present. In doubt, nodes are believed that have ended or renewed somebody

  // What the reconcile just before the report has left; null if there was none.
  const nodes::Reconciled* Reconciled = nullptr;
  UnixMs ReconciledAt = 0;  // the node's ConfigDirtyAt from before that reconcile
  std::map<std::string, UnixMs> Corrected;  // the differences that were put right lately, with the time
  store::ClientTombstones& Tombstones;
  std::function<void(const std::string& warning)> WarnOnce;  // for what comes with every report
};

// Fails with db::NotFound if the node doesn't exist any more.
Result<MergePlan> PlanMerge(db::Handle& handle, const MergeContext& context,
                            const runtime::TrafficSnapshot& report);

// Returns what the inbound's settings were when last seen, with the emails that the clients have here now.
SettingsDocument SettingsSeen(const InboundRow& inbound, const MergePlan& plan);

// Returns what is stored about an inbound of the node, so that the next report can be compared with it.
SeenInbound AsSeen(std::int64_t nodeId, const Inbound& there, const Inbound& here);

// Whether the plan may still be carried out. Call it in the write that does so.
Result<bool> IsCurrent(store::Write& write, const MergePlan& plan);

}  // namespace nodes
