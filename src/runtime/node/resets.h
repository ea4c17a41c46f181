// Sends queued traffic resets to nodes, of clients (store/nodes/pending.h) and of inbounds
// (store/nodes/inbound_resets.h). A reset is queued in the write that makes it, and stays queued until its
// node has taken it. Thread-safe.
#pragma once

#include <map>

#include "base/threads/guarded.h"
#include "base/threads/tasks.h"
#include "model/traffic/rows.h"
#include "runtime/runtime.h"
#include "store/writer.h"

namespace runtime {

// Within this time a reset is made before anybody has used much. After that a node may have made it by
// itself, as at a midnight while it was away, and is asked first what clients have used since.
inline constexpr UnixMs ResetPatience = 10'000;

class NodeResets {
 public:
  NodeResets(db::Database& database, store::Writer& writer, Router& router, Clock clock)
      : database_(database), writer_(writer), router_(router), clock_(std::move(clock)) {}

  // Sends everything that is queued for the node. What the node refuses to reset stays queued and holds up
  // nothing else; what it doesn't have needs no reset. A client whom the node may know by another name waits
  // for its next report. Ends early if the node can't be reached.
  // Returns the first failure. If a delivery to the node is under way already, that one sends it all.
  Result<void> DeliverNodeResets(const Context& context, std::int64_t nodeId, Runtime& node);

  // Delivers to these nodes, but waits for a slow one only a few seconds. What fails is logged and left to
  // the nodes' synchronization, as are those that have older resets to make.
  void DeliverNodeResetsNow(const std::vector<std::int64_t>& nodeIds);

 private:
  using Resets = std::vector<NodePendingReset>;
  enum class Progress { Idle, Delivering, HasMore };

  bool begin(std::int64_t nodeId);
  bool hasMore(std::int64_t nodeId);

  Result<void> deliver(const Context& context, std::int64_t nodeId, Runtime& node);
  Result<void> deliverInbounds(const Context& context, std::int64_t nodeId, Runtime& node);
  Result<void> deliverClients(const Context& context, std::int64_t nodeId, Runtime& node);
  void deliverNow(const Context& context, std::int64_t nodeId);

  db::Database& database_;
  store::Writer& writer_;
  Router& router_;
  const Clock clock_;

  Guarded<std::map<std::int64_t, Progress>> progress_;  // by node id

  Tasks deliveries_;  // last, as they use all the rest
};

}  // namespace runtime
