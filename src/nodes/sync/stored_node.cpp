#include "nodes/sync/central.h"

#include "db/record.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/marks.h"
#include "store/nodes/rows.h"
#include "store/traffic/rows.h"

namespace nodes {

Result<Central> Central::Read(db::Handle& handle, std::int64_t nodeId, const std::string& ownGuid,
                              std::vector<std::string> emails) {
  Central central;
  // First, so that a change that is made while the rest is read voids the plan.
  const std::vector<::Node> nodes = TRY(store::GetNodes(handle));
  const auto node = std::ranges::find(nodes, nodeId, &::Node::Id);
  if (node == nodes.end()) return FailAs(db::NotFound, "record not found");
  central.Node = *node;
  central.NodeKey = EffectiveNodeGuid(*node, AmbiguousNodeGuids(nodes, ownGuid));
  central.Resets = TRY(store::PendingNodeResets(handle, nodeId));

  central.Inbounds = TRY(store::GetWholeInboundsOfNode(handle, nodeId));
  central.Seen = TRY(store::SeenInbounds(handle, nodeId));
  central.Origins = TRY(store::OriginsOfOtherNodes(handle, nodeId));
  central.Baselines = TRY(store::NodeBaselines(handle, nodeId));
  central.Attachments = TRY(store::AttachmentsAround(handle, nodeId, emails));
  std::vector<std::int64_t> ids;
  for (const Inbound& inbound : central.Inbounds) ids.push_back(inbound.Id);
  central.Rows = TRY(store::ClientTrafficsByEmail(handle, ids, std::move(emails)));
  return central;
}

bool Central::IsHere(const std::string& email) const {
  return std::ranges::any_of(Attachments.Here,
                             [&](const auto& inbound) { return inbound.second.contains(email); });
}

bool Central::IsRenewedByNodes(const std::string& email) const {
  const auto elsewhere = Attachments.Elsewhere.find(email);
  return elsewhere == Attachments.Elsewhere.end() || !elsewhere->second.IsHere;
}

std::string Central::OriginOf(const Inbound& reported) const {
  const std::string& origin = reported.OriginNodeGuid;
  return origin.empty() || origin == Node.Guid ? NodeKey : origin;
}

}  // namespace nodes
