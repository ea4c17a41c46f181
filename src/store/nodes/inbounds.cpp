/*
 * Reads the inbounds stored for nodes, checks whether a node can run a protocol, and maintains the
 * list of tags that a node in "selected" mode synchronizes. A changed tag passes through
 * RenameSelectedInbound, which adds it by way of EnsureInboundTagAllowed only if the old one was
 * listed.
 */
#include "store/nodes/inbounds.h"

#include "base/process/version.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/inbounds/tags.h"
#include "model/protocols.h"
#include "store/nodes/rows.h"

namespace store {

Result<std::vector<std::int64_t>> GetNodeIds(db::Handle& handle) {
  return handle.Query<std::int64_t>("SELECT id FROM nodes ORDER BY id");
}

Result<std::vector<NodeInbound>> GetInboundsOfNode(db::Handle& handle, std::int64_t nodeId) {
  const auto rows =
      TRY((handle.Query<std::int64_t, std::string, std::string, std::int64_t, std::string, std::string, bool>(
          "SELECT id, tag, listen, port, protocol, origin_node_guid, enable FROM inbounds WHERE node_id = ? "
          "ORDER BY id",
          nodeId)));
  std::vector<NodeInbound> inbounds;
  // The tuple fills the fields by position, so the columns of the query must keep the order of
  // NodeInbound's fields.
  for (const auto& row : rows) inbounds.push_back(std::make_from_tuple<NodeInbound>(row));
  return inbounds;
}

Result<std::vector<Inbound>> GetWholeInboundsOfNode(db::Handle& handle, std::int64_t nodeId) {
  return db::Find<Inbound>(handle, "WHERE node_id = ? ORDER BY id", nodeId);
}

Result<std::vector<InboundTotals>> GetNodeInboundTrafficTotals(db::Handle& handle) {
  std::vector<InboundTotals> totals;
  for (auto& [tag, up, down] : TRY((handle.Query<std::string, std::int64_t, std::int64_t>(
           "SELECT tag, up, down FROM inbounds WHERE node_id IS NOT NULL ORDER BY id"))))
    totals.push_back({std::move(tag), up, down});
  return totals;
}

Result<void> CheckNodeCanHostProtocol(db::Handle& handle, std::int64_t nodeId, const std::string& protocol) {
  const ProtocolInfo& info = ProtocolOf(protocol);
  if (!info.HasClients()) return Fail("{} inbounds cannot be assigned to a node", protocol);
  // Without a minimum version the node isn't even read, so an unknown nodeId passes here.
  if (info.NodeVersion.empty()) return {};
  const Node node = TRY(GetNode(handle, nodeId));
  if (Trim(node.PanelVersion).empty())
    return Fail("node {} has not reported its panel version yet; {} inbounds need {} or newer",
                Quoted(node.Name), protocol, info.NodeVersion);
  // A version that can't be compared counts as equal and passes; only one known to be older is
  // refused.
  if (version::Compare(node.PanelVersion, info.NodeVersion).value_or(0) >= 0) return {};
  return Fail("node {} runs panel {}; {} inbounds need {} or newer", Quoted(node.Name), node.PanelVersion,
              protocol, info.NodeVersion);
}

Result<void> EnsureInboundTagAllowed(Write& write, std::int64_t nodeId, const std::string& tag) {
  const std::string trimmed = Trim(tag);
  // Also covers inbounds without a node, if their nodeId is given as 0.
  if (nodeId <= 0 || trimmed.empty()) return {};
  Node node = TRY(GetNode(write, nodeId));
  // In another mode the list is left alone, and a tag already in it isn't added twice.
  if (node.InboundSyncMode != "selected" ||
      std::ranges::find(node.InboundTags, trimmed) != node.InboundTags.end())
    return {};
  node.InboundTags.push_back(trimmed);
  return write.Execute("UPDATE nodes SET inbound_tags = ? WHERE id = ?",
                       CompactJson(json::value_from(node.InboundTags)), nodeId);
}

Result<void> RenameSelectedInbound(Write& write, std::int64_t nodeId, const std::string& from,
                                   const std::string& to) {
  const Node node = TRY(GetNode(write, nodeId));
  const auto isSelected = [&](const std::string& tag) {
    return std::ranges::find(node.InboundTags, tag) != node.InboundTags.end();
  };
  // The selection may hold the tag in either form, so both are looked up before the inbound counts
  // as not selected.
  if (!isSelected(from) && !isSelected(OtherTagForm(from, nodeId))) return {};
  // The old tag stays in the list: renaming "a" to "b" turns a selection of "a" into "a", "b".
  return EnsureInboundTagAllowed(write, nodeId, to);
}

}  // namespace store
