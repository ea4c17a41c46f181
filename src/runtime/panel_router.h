// The router of a panel: knows its own runtime, and makes one for each node that it is asked for.
//
//   runtime::PanelRouter router(database, std::make_shared<Local>(...), [](const Node& node) { ... });
//
// A node's runtime is kept until InvalidateNode, which whoever changes the node calls.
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
  // Must not wait for the node.
  using NodeRuntime = std::function<Result<std::shared_ptr<Runtime>>(const Node&)>;

  // Without a maker of node runtimes all changes of nodes are left for them to fetch.
  PanelRouter(db::Database& database, std::shared_ptr<Runtime> local, NodeRuntime makeNode = {});

  Result<std::shared_ptr<Runtime>> RuntimeFor(std::optional<std::int64_t> nodeId) override;
  Result<PushPlan> NodePushPlan(const Inbound& inbound) override;
  void ApplyLocalServer(std::int64_t inboundId) override;

  void InvalidateNode(std::int64_t nodeId);

 private:
  Result<void> applyLocalServer(std::int64_t inboundId);

  db::Database& database_;
  const std::shared_ptr<Runtime> local_;
  const NodeRuntime makeNode_;

  std::mutex mutex_;
  std::unordered_map<std::int64_t, std::shared_ptr<Runtime>> nodes_;
};

}  // namespace runtime
