/*
 * Gathers from the database what this panel holds about one node, and answers questions about it
 * from memory. Read fills the fields that depend on the node alone. ReadRows must come after it,
 * since it uses Node and Attached, and IsRenewedByNodes must come after ReadRows, since it looks
 * into Elsewhere.
 */
#include "nodes/sync/stored_node.h"

#include "base/maps.h"
#include "db/record.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/pending.h"
#include "store/nodes/rows.h"
#include "store/traffic/rows.h"

namespace nodes {

Result<StoredNode> StoredNode::Read(db::Handle& handle, std::int64_t nodeId, const std::string& ownGuid) {
  StoredNode here;
  // The node comes first, so that a change that is made while the rest is read voids the plan.
  const std::vector<::Node> nodes = TRY(store::GetNodes(handle));
  const auto node = std::ranges::find(nodes, nodeId, &::Node::Id);
  if (node == nodes.end()) return FailAs(db::NotFound, "record not found");
  here.Node = *node;
  // Takes all nodes and this panel's GUID, because one node alone can't show whether its GUID is
  // ambiguous.
  here.NodeKey = EffectiveNodeGuid(*node, AmbiguousNodeGuids(nodes, ownGuid));
  here.Resets = TRY(store::PendingNodeResets(handle, nodeId));

  here.Inbounds = TRY(store::GetWholeInboundsOfNode(handle, nodeId));
  here.Seen = TRY(store::SeenInbounds(handle, nodeId));
  here.Origins = TRY(store::OriginsOfOtherNodes(handle, nodeId));
  here.Clients = TRY(store::ClientsOfNode(handle, nodeId));
  here.Attached = TRY(store::AttachmentsOfNode(handle, nodeId));
  return here;
}

Result<void> StoredNode::ReadRows(db::Handle& handle, std::vector<std::string> emails) {
  // Must precede the loop: Elsewhere covers the reported emails alone, while the loop widens the
  // list for Rows.
  Elsewhere = TRY(store::ClientsElsewhere(handle, Node.Id, emails));
  for (const auto& [inboundId, attached] : Attached)
    emails.insert(emails.end(), attached.begin(), attached.end());
  Rows = TRY(store::ClientTrafficsByEmail(handle, emails));
  return {};
}

bool StoredNode::IsOn(std::int64_t inboundId, const std::string& email) const {
  const auto attached = Attached.find(inboundId);
  return attached != Attached.end() && attached->second.contains(email);
}

bool StoredNode::HasClient(const std::string& email) const {
  return std::ranges::any_of(Attached, [&](const auto& inbound) { return inbound.second.contains(email); });
}

bool StoredNode::IsRenewedByNodes(const std::string& email) const {
  // A client without an entry in Elsewhere counts as false, so for him the node's calendar decides
  // alone.
  return !Node.HasOtherCalendar && !ValueIn(Elsewhere, email).value_or(false);
}

std::string StoredNode::OriginOf(const Inbound& reported) const {
  const std::string& origin = reported.OriginNodeGuid;
  // An inbound reported with the node's own GUID gets the same key as one without an origin.
  return origin.empty() || origin == Node.Guid ? NodeKey : origin;
}

}  // namespace nodes
