// Which inbounds a node can serve, and which of its inbounds this panel manages.
#pragma once

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Returns the ids of all nodes, ascending.
Result<std::vector<std::int64_t>> GetNodeIds(db::Handle& handle);

// What tells an inbound of a node from the others there.
struct NodeInbound {
  std::int64_t Id = 0;
  std::string Tag;
  std::string Listen;
  std::int64_t Port = 0;
  std::string Protocol;
  std::string OriginNodeGuid;  // the panel it was adopted from
  bool Enable = false;
};

// Returns the inbounds that this panel stores for a node, ordered by id.
Result<std::vector<NodeInbound>> GetInboundsOfNode(db::Handle& handle, std::int64_t nodeId);

// Like GetInboundsOfNode, with everything that is stored of them.
Result<std::vector<Inbound>> GetWholeInboundsOfNode(db::Handle& handle, std::int64_t nodeId);

struct InboundTotals {
  std::string Tag;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
};

// Returns the counters of all inbounds on nodes.
Result<std::vector<InboundTotals>> GetNodeInboundTrafficTotals(db::Handle& handle);

// Fails if the protocol can't run on nodes, or needs a newer panel version than this node has reported.
Result<void> CheckNodeCanHostProtocol(db::Handle& handle, std::int64_t nodeId, const std::string& protocol);

// If the node synchronizes only selected inbounds, adds the tag to the selection. Call it for each inbound
// that this panel creates on a node.
Result<void> EnsureInboundTagAllowed(Write& write, std::int64_t nodeId, const std::string& tag);

// Keeps an inbound selected when its tag changes.
Result<void> RenameSelectedInbound(Write& write, std::int64_t nodeId, const std::string& from,
                                   const std::string& to);

}  // namespace store
