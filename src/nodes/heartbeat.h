// Probes all nodes, stores how they are, and announces which of them went down or came back.
#pragma once

#include "base/mutex.h"
#include "base/threads/event_bus.h"
#include "model/node_service.h"
#include "nodes/probe.h"
#include "nodes/tree.h"

namespace nodes {

// Stores the results of probes, also of those that an operator asks for. Thread-safe.
class Heartbeats {
 public:
  Heartbeats(db::Database& database, store::Writer& writer, store::Settings& settings,
             runtime::PanelRouter& router, MetricHistory& history)
      : database_(database), writer_(writer), settings_(settings), router_(router), history_(history) {}

  // Fails if the panel that has answered is another node already: every byte would be charged twice. `nodeId`
  // is 0 for a node that has yet to be stored.
  Result<void> CheckTwins(std::int64_t nodeId, const NodeHeartbeat& heartbeat) const;

  // Remembers by which process the node has answered, for CheckTwins.
  void NoteProcess(const NodeHeartbeat& heartbeat);

  // Makes a stored node count as offline if the panel that has answered is already stored as another node
  // with a lower id.
  void SilenceTwin(std::int64_t nodeId, NodeHeartbeat& heartbeat);

  // Updates the node's row, and adds the figures of a node that is online to the metric history. `probed` is
  // the record that the probe went by: a node that is deleted or has another address since stays as it is. So
  // does one that has answered another probe while this one was waiting in vain.
  Result<void> UpdateHeartbeat(const Node& probed, const NodeHeartbeat& heartbeat);

  // Returns, by node id, what has been heard since the panel's start; also of nodes that are gone by now.
  std::map<std::int64_t, NodeService> Services() const;

 private:
  void noteService(const NodeHeartbeat& heartbeat);
  bool isRefuted(const NodeHeartbeat& heartbeat) const;
  Result<void> checkTwins(const NodeHeartbeat& heartbeat,
                          const std::function<bool(std::int64_t nodeId)>& counts) const;
  bool isUpdated(const Node& before, const NodeHeartbeat& heartbeat);
  Result<void> pushAgain(std::int64_t nodeId);
  void warnOnDuplicateGuid(const NodeHeartbeat& heartbeat);

  db::Database& database_;
  store::Writer& writer_;
  store::Settings& settings_;
  runtime::PanelRouter& router_;
  MetricHistory& history_;

  mutable Mutex mutex_;
  std::map<std::int64_t, std::string> warnedGuids_ GUARDED_BY(mutex_);  // by node id
  std::map<std::int64_t, std::string> processes_ GUARDED_BY(mutex_);  // NodeHeartbeat::Process by node id
  std::map<std::int64_t, std::string> versions_ GUARDED_BY(mutex_);  // when last online, by node id
  std::map<std::int64_t, NodeService> services_ GUARDED_BY(mutex_);  // by node id
};

// A job that runs every 5 s, never twice at a time.
class NodeHeartbeatJob {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    store::Settings& Settings;
    runtime::PanelRouter& Router;
    const nodes::Prober& Prober;
    nodes::Heartbeats& Heartbeats;
    nodes::Tree& Tree;
  };

  // `publish` gets "node.down" and "node.up" events, with a NodeHealthData or, for many nodes at once, only
  // their names. It must not block.
  NodeHeartbeatJob(Sources sources, std::function<void(Event)> publish)
      : sources_(sources), publish_(std::move(publish)) {}

  // A node that doesn't answer delays the run by some seconds, but no other node.
  void Run(const Context& context);

 private:
  struct Health {
    std::int64_t Failures = 0;  // in a row
    bool DownNotified = false;
  };

  NodeHeartbeat probe(const Context& context, const Node& node);
  std::vector<Event> transitions(const std::vector<Node>& nodes,
                                 const std::vector<NodeHeartbeat>& heartbeats);
  void saveDownNotified(std::int64_t nodeId, bool notified);

  const Sources sources_;
  const std::function<void(Event)> publish_;
  std::map<std::int64_t, Health> health_;  // by node id
};

}  // namespace nodes
