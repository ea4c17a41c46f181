// Synchronizes one node with this panel, in both directions:
//
//   if something has changed here:  the node's report -> merge -> reconcile
//   always:                         traffic resets -> the node's report -> merge
//   now and then:                   this panel's calendar, addresses of clients, and what they have used on
//                                   all panels, by which the node enforces quotas
//
// The merge before the reconcile takes over what the node's operator, other masters and the node itself have
// changed. A push then overwrites nothing that this panel hasn't seen.
//
// Every step logs its own failure, and the next run makes up for it. Thread-safe: runs of one node take
// turns.
#pragma once

#include "base/mutex.h"
#include "changes/turns.h"
#include "nodes/sync/copies.h"
#include "nodes/sync/merge.h"
#include "nodes/sync/told_calendars.h"
#include "nodes/sync_states.h"
#include "runtime/node/panel_router.h"
#include "runtime/node/resets.h"

namespace nodes {

class NodeSync {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    store::Settings& Settings;
    runtime::PanelRouter& Router;
    runtime::NodeResets& Resets;
    nodes::Merger& Merger;
    nodes::Copies& Copies;
    nodes::ToldCalendars& Calendars;
    core::OnlineClients& Online;
    nodes::SyncStates& States;
  };
  NodeSync(Sources sources, Clock clock) : sources_(sources), clock_(std::move(clock)) {}

  struct Due {
    bool ClientIps = false;
    bool GlobalTraffic = false;
  };

  struct Outcome {
    std::vector<std::string> ActiveEmails;  // the clients that are online there, with repetitions
    bool IsVisible = false;  // open pages must load inbounds and clients again
    bool IsMerged = false;  // what the node knows is known here
  };

  // Does nothing if the node is disabled, not online or deleted. Never throws, whatever the node answers.
  Outcome Run(const Context& context, std::int64_t nodeId, Due due);

 private:
  enum class Progress { Merged, Failed, NoAnswer };

  Outcome run(const Context& context, std::int64_t nodeId, Due due);
  std::optional<UnixMs> latestReconcile(std::int64_t nodeId);
  bool hasOldResets(const Node& node) const;
  PushState reconcile(const runtime::Remote::Hold& hold, const Context& context, const Node& node,
                      runtime::Remote& remote, Outcome& outcome);
  void noteRefusals(const Node& node, const Reconciled& reconciled);
  void deliverResets(const Context& context, runtime::Remote& remote);
  Progress merge(const Context& context, const Node& node, runtime::Remote& remote, const PushState& pushed,
                 Outcome& outcome);
  Progress take(const Context& context, const Node& node, runtime::Remote& remote,
                const runtime::TrafficSnapshot& snapshot, const PushState& pushed, Outcome& outcome);
  Result<runtime::TrafficSnapshot> fetch(const Context& context, const Node& node, runtime::Remote& remote);
  void tellCalendar(const Context& context, const Node& node, runtime::Remote& remote);
  void exchangeClientIps(const Context& context, const Node& node, runtime::Remote& remote);
  void fetchClientIpsByGuid(const Context& context, const Node& node, runtime::Remote& remote);
  Result<void> mergeClientIpsByGuid(const Node& node, const store::ClientIpsByGuid& ips);
  void pushGlobalTraffic(const Context& context, const Node& node, runtime::Remote& remote);

  const Sources sources_;
  const Clock clock_;
  changes::Turns<std::int64_t, LockRank::NodeSync> turns_;

  // Held while a node that may know more than this panel is merged and marked. After a restore, each is
  // compared with what those before it have told.
  Mutex firstMerges_;

  Mutex mutex_;
  // ConfigDirtyAt from before the latest reconcile, by node id; 0 if a push was refused, as the node had
  // changed.
  std::map<std::int64_t, UnixMs> reconciledAt_ GUARDED_BY(mutex_);
};

}  // namespace nodes
