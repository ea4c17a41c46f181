/*
 * Gathers what this panel's database holds about one node into a single value, from which a plan
 * for the node can be made. Read fills it with the node, its inbounds, what was last seen of them
 * and the traffic rows of the clients concerned. The other methods then answer from that value
 * alone, without going back to the database.
 */
#include "nodes/sync/central.h"

#include "db/expressions.h"
#include "db/record.h"
#include "store/nodes/marks.h"
#include "store/nodes/rows.h"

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

  central.Inbounds = TRY(db::Find<Inbound>(handle, "WHERE node_id = ? ORDER BY id", nodeId));
  central.Seen = TRY(store::SeenInbounds(handle, nodeId));
  central.Origins = TRY(store::OriginsOfOtherNodes(handle, nodeId));
  central.Baselines = TRY(store::NodeBaselines(handle, nodeId));
  central.Attachments = TRY(store::AttachmentsAround(handle, nodeId, emails));
  // Rows are fetched in two steps: first those of the node's inbounds, then those of the given
  // emails that are still lacking. With emails a and b, and a row for a under one of the inbounds,
  // the second query asks for b only. The list is cut down only now because AttachmentsAround
  // needs it whole.
  std::vector<std::int64_t> ids;
  for (const Inbound& inbound : central.Inbounds) ids.push_back(inbound.Id);
  const auto addRows = [&](const std::string& condition, const std::string& list) -> Result<void> {
    for (ClientTraffic& row : TRY(db::Find<ClientTraffic>(handle, "WHERE " + condition, list)))
      central.Rows.emplace(row.Email, std::move(row));
    return {};
  };
  TRY(addRows(db::InNumbers(handle, "inbound_id"), db::List(ids)));
  std::erase_if(emails, [&](const std::string& email) { return central.Rows.contains(email); });
  if (!emails.empty()) TRY(addRows(db::In(handle, "email"), db::List(emails)));
  // A reset of all traffic enables every row. Clients that are disabled for another reason stay so.
  for (const std::string& email :
       TRY(handle.Query<std::string>("SELECT email FROM clients WHERE NOT enable")))
    if (const auto row = central.Rows.find(email); row != central.Rows.end()) row->second.Enable = false;
  return central;
}

bool Central::IsHere(const std::string& email) const {
  return std::ranges::any_of(Attachments.Here,
                             [&](const auto& inbound) { return inbound.second.contains(email); });
}

// A client without an entry in Elsewhere counts as renewed by the nodes, and so does one whose
// entry isn't marked IsHere.
bool Central::IsRenewedByNodes(const std::string& email) const {
  const auto elsewhere = Attachments.Elsewhere.find(email);
  return elsewhere == Attachments.Elsewhere.end() || !elsewhere->second.IsHere;
}

// An inbound that names no origin, or the node's own GUID, gets NodeKey, so both ways of reporting
// lead to the same key. Any other GUID is kept as reported.
std::string Central::OriginOf(const Inbound& reported) const {
  const std::string& origin = reported.OriginNodeGuid;
  return origin.empty() || origin == Node.Guid ? NodeKey : origin;
}

}  // namespace nodes
