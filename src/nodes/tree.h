// The tree of panels below this one: its nodes, and the nodes that they report as their own.
//
// What a node has reported is kept in memory until it reports something else or is gone. Thread-safe.
#pragma once

#include "base/mutex.h"
#include "nodes/registry.h"

namespace nodes {

class Tree {
 public:
  Tree(const Registry& registry, db::Database& database, store::Settings& settings,
       const core::OnlineClients& online, Clock clock)
      : registry_(registry),
        database_(database),
        settings_(settings),
        online_(online),
        clock_(std::move(clock)) {}

  // Returns this panel's own nodes, as it reports them to its masters. Those without a GUID are left out.
  Result<std::vector<NodeSummary>> LocalDescendants() const;

  // Asks the node for its nodes. If it doesn't answer, what it reported last stays.
  void RefreshDescendants(const Context& context, runtime::Remote& node);

  void ClearDescendants(std::int64_t nodeId);

  // Forgets what nodes reported that are not enabled or not among these.
  void RetainEnabledNodeDescendants(const std::vector<Node>& nodes);

  // Returns the nodes with their counts: this panel's own, ordered by id, and then theirs, which have the id
  // 0 and are Transitive.
  Result<std::vector<Node>> GetNodeTree() const;

 private:
  std::vector<Node> reportedNodes(const std::vector<Node>& direct) const;

  const Registry& registry_;
  db::Database& database_;
  store::Settings& settings_;
  const core::OnlineClients& online_;
  const Clock clock_;

  mutable Mutex mutex_;
  std::map<std::int64_t, std::vector<NodeSummary>> reports_ GUARDED_BY(mutex_);  // by node id
};

}  // namespace nodes
