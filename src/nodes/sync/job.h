// Synchronizes all nodes every 5 s, up to 32 at once. One that takes longer, because it is slow or has much
// to catch up with, is passed over until it is done, and the others go on.
#pragma once

#include <deque>

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "changes/traffic/charge.h"
#include "nodes/sync/node_sync.h"
#include "nodes/sync/speeds.h"

namespace nodes {

// What a run found, for the open pages.
struct NodeTrafficNews {
  std::vector<std::string> ActiveEmails;  // the clients that are online on nodes, with repetitions
  std::optional<std::vector<core::Traffic>> Speeds;  // of the nodes' inbounds; nullopt if they can't be read
};

class NodeTrafficSyncJob {
 public:
  struct Sources {
    db::Database& Database;
    core::OnlineClients& Online;
    changes::Charge& Charge;
    nodes::NodeSync& Sync;
  };
  // `notifyPages` must not block.
  NodeTrafficSyncJob(Sources sources, std::function<void(changes::Stale)> notifyPages, Clock clock)
      : sources_(sources), notifyPages_(std::move(notifyPages)), clock_(std::move(clock)) {}

  // Returns after some seconds at the latest, and nullopt if there are no nodes. Never call it twice at a
  // time.
  std::optional<NodeTrafficNews> Run(const Context& context);

  // Has this panel wait for a report of each node, as after a start: until then, it may go on with an older
  // copy of its database without knowing. Call it again to wait for longer.
  void ExpectReports();

  // Whether they have come, or fourteen seconds are over since the latest ExpectReports.
  bool HasReports();

  // Returns once HasReports does. Returns false if the context ends before, or if many wait already, as
  // others need the panel's threads, too.
  bool AwaitReports(const Context& context);

  // Returns when no node is being synchronized.
  void WaitUntilIdle();

 private:
  struct Turn {
    std::int64_t NodeId = 0;
    NodeSync::Due Due;
  };

  std::vector<std::int64_t> begin(const std::vector<Node>& nodes);
  void work(const Context& context);
  bool hasReports() const REQUIRES(mutex_);
  NodeSync::Outcome synchronize(const Context& context, const Turn& turn);
  void enforceLimits();
  std::optional<std::vector<core::Traffic>> takeSpeeds();

  const Sources sources_;
  const std::function<void(changes::Stale)> notifyPages_;
  const Clock clock_;

  // Used by Run alone.
  std::map<std::int64_t, UnixMs> ipsExchangedAt_;  // by node id
  std::map<std::int64_t, UnixMs> globalsPushedAt_;
  InboundSpeeds speeds_;

  Mutex mutex_;
  std::condition_variable done_;
  std::deque<Turn> waiting_ GUARDED_BY(mutex_);
  std::set<std::int64_t> busy_ GUARDED_BY(mutex_);  // the nodes that wait or are being synchronized
  int workers_ GUARDED_BY(mutex_) = 0;
  NodeSync::Outcome outcome_ GUARDED_BY(mutex_);  // of all nodes since the last run
  std::set<std::int64_t> expected_ GUARDED_BY(mutex_);  // the nodes that haven't reported yet
  std::chrono::steady_clock::time_point expectedUntil_ GUARDED_BY(mutex_);
  int callers_ GUARDED_BY(mutex_) = 0;  // who wait for them

  Tasks tasks_;  // last, as they use all the rest
};

}  // namespace nodes
