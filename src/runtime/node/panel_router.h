// The panel's Router: holds the local runtime, and a Remote for each node, created on first use.
//
// A Remote keeps the record with which it was created, and what it remembers about its node. So whoever
// changes or deletes a node's row calls InvalidateNode after the commit.
#pragma once

#include <unordered_map>

#include "base/threads/guarded.h"
#include "db/database.h"
#include "runtime/node/leadership.h"
#include "runtime/node/remote.h"

namespace runtime {

class PanelRouter final : public Router {
 public:
  // Without `nodes`, no node can be reached, and every change of a node's inbound is left to its
  // synchronization.
  PanelRouter(db::Database& database, std::shared_ptr<Runtime> local, const NodeTransport* nodes = nullptr,
              const Leadership* leadership = nullptr);

  Result<std::shared_ptr<Runtime>> RuntimeFor(std::optional<std::int64_t> nodeId) override;
  Result<PushPlan> NodePushPlan(const Inbound& inbound) override;
  void ApplyLocalServer(std::int64_t inboundId) override;

  // Returns the same object as RuntimeFor, but also for a disabled node. Fails with db::NotFound if there is
  // no such node, and for any if this panel doesn't lead.
  Result<std::shared_ptr<Remote>> RemoteFor(std::int64_t nodeId);

  // Returns the nodes whose Remote is away. Their heartbeat may not have noticed yet.
  std::vector<std::int64_t> Away();

  // Drops the node's Remote. Calls in progress finish on it.
  void InvalidateNode(std::int64_t nodeId);

  // Drops the Remotes of all nodes, as after an import of the database.
  void InvalidateNodes() { nodes_.Set({}); }

 private:
  Result<void> applyLocalServer(std::int64_t inboundId);

  db::Database& database_;
  const std::shared_ptr<Runtime> local_;
  const NodeTransport* const transport_;
  const Leadership* const leadership_;

  Guarded<std::unordered_map<std::int64_t, std::shared_ptr<Remote>>> nodes_;
};

}  // namespace runtime
