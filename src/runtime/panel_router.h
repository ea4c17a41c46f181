// The panel's Router: holds the local runtime, and creates a runtime for each node on first use.
//
//   runtime::PanelRouter router(database, std::make_shared<Local>(...), [](const Node& node) { ... });
#pragma once

#include <functional>
#include <mutex>
#include <unordered_map>

#include "db/database.h"
#include "model/node.h"
#include "runtime/runtime.h"

namespace runtime {

class PanelRouter final : public Router {
 public:
  // Creates the runtime for a node. Runs under the router's mutex, so it must not wait for the node.
  using NodeRuntime = std::function<Result<std::shared_ptr<Runtime>>(const Node&)>;

  // Without `makeNode`, every change of a node's inbound is left to the node's synchronization.
  PanelRouter(db::Database& database, std::shared_ptr<Runtime> local, NodeRuntime makeNode = {});

  Result<std::shared_ptr<Runtime>> RuntimeFor(std::optional<std::int64_t> nodeId) override;
  Result<PushPlan> NodePushPlan(const Inbound& inbound) override;
  void ApplyLocalServer(std::int64_t inboundId) override;

  // Drops the node's cached runtime. Call it whenever the node is changed or deleted.
  void InvalidateNode(std::int64_t nodeId);

  // Drops the cached runtimes of all nodes.
  void InvalidateNodes();

 private:
  Result<void> applyLocalServer(std::int64_t inboundId);

  db::Database& database_;
  const std::shared_ptr<Runtime> local_;
  const NodeRuntime makeNode_;

  std::mutex mutex_;
  std::unordered_map<std::int64_t, std::shared_ptr<Runtime>> nodes_;
};

}  // namespace runtime
