#include "runtime/node/panel_router.h"

#include "base/logging/logger.h"
#include "base/threads/errand.h"
#include "model/protocols.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/nodes/rows.h"
#include "store/nodes/seen.h"
#include "store/nodes/sync_marks.h"

namespace runtime {

PanelRouter::PanelRouter(db::Database& database, std::shared_ptr<Runtime> local, const NodeTransport* nodes,
                         const Leadership* leadership)
    : database_(database), local_(std::move(local)), transport_(nodes), leadership_(leadership) {}

Result<std::shared_ptr<Runtime>> PanelRouter::RuntimeFor(std::optional<std::int64_t> nodeId) {
  if (!nodeId) return local_;
  const std::shared_ptr<Remote> node = TRY(RemoteFor(*nodeId));
  if (!node->Node().Enable) return Fail("node {} is disabled", node->Node().Name);
  return node;
}

// The row is read under the mutex, so that no record from before an invalidation is kept after it.
Result<std::shared_ptr<Remote>> PanelRouter::RemoteFor(std::int64_t nodeId) {
  if (leadership_ && !leadership_->Leads()) return Fail("this panel leaves the nodes to another one");
  const auto nodes = nodes_.Lock();
  TRY(Errand::Check());  // the id may be another node's now
  if (const auto known = nodes->find(nodeId); known != nodes->end()) return known->second;
  Node node = TRY(store::GetNode(database_, nodeId));
  if (!transport_) return Fail("node {} can't be reached from here", node.Name);
  return (*nodes)[nodeId] = std::make_shared<Remote>(
             std::move(node), *transport_,
             [this](std::int64_t inboundId) { return store::IdOnNode(database_, inboundId); },
             [this, nodeId](std::int64_t inboundId, const std::string& email) {
               return store::ClientsToTell(database_, nodeId, inboundId, email);
             },
             [this, nodeId] { return store::MarksThere(database_, nodeId); });
}

Result<PushPlan> PanelRouter::NodePushPlan(const Inbound& inbound) {
  if (!inbound.NodeID) return PushPlan{.Target = local_};
  const store::NodeSyncState state = TRY(store::GetNodeSyncState(database_, *inbound.NodeID));
  if (!state.Enable || state.Status == "offline") return PushPlan{.MarkDirty = true};
  // A node that is merely silent stays the target. Only then does a write note that it takes Ann off the
  // node, and without that note, the node's next report would bring her back.
  const auto node = RemoteFor(*inbound.NodeID);
  if (!node) return PushPlan{.MarkDirty = true};
  // Until the node has reported the inbound, only its synchronization knows what to push.
  if (!TRY(store::IdOnNode(database_, inbound.Id))) return PushPlan{.MarkDirty = true};
  return PushPlan{.Target = *node};
}

void PanelRouter::ApplyLocalServer(std::int64_t inboundId) {
  if (const auto applied = applyLocalServer(inboundId); !applied) logger::Debug("{}", applied.error().Text);
}

Result<void> PanelRouter::applyLocalServer(std::int64_t inboundId) {
  const Inbound inbound = TRY(store::GetInbound(database_, inboundId));
  if (inbound.NodeID || IsServedByCore(inbound.Protocol)) return {};
  return Wrap(local_->UpdateInbound(Context(), inbound, inbound), "{}: immediate apply failed for inbound {}",
              inbound.Protocol, inboundId);
}

std::vector<std::int64_t> PanelRouter::Away() {
  std::vector<std::int64_t> ids;
  const auto nodes = nodes_.Lock();
  for (const auto& [id, node] : *nodes)
    if (node->IsSilent()) ids.push_back(id);
  return ids;
}

void PanelRouter::InvalidateNode(std::int64_t nodeId) {
  const auto nodes = nodes_.Lock();
  nodes->erase(nodeId);
}

}  // namespace runtime
