#include "store/nodes/counts.h"

#include "db/expressions.h"

namespace store {
namespace {

// `key` is an expression over the columns of inbounds, which binds `values`.
template <class... Values>
Result<NodeCountsByKey> countBy(db::Handle& handle, const std::string& key, UnixMs now,
                                const Values&... values) {
  NodeCountsByKey counts;
  const auto inbounds = TRY((handle.Query<std::string, std::int64_t>(
      "SELECT " + key + ", COUNT(*) FROM inbounds GROUP BY 1", values...)));
  for (const auto& [owner, count] : inbounds) counts[owner].Inbounds = count;
  const std::string isDepleted =
      "(client_traffics.expiry_time > 0 AND client_traffics.expiry_time <= ?) OR "
      "(client_traffics.total > 0 AND client_traffics.up >= client_traffics.total - client_traffics.down)";
  const auto clients = TRY((handle.Query<std::string, std::string, std::int64_t>(
      "SELECT " + key + ", CASE WHEN " + isDepleted +
          " THEN 'depleted' WHEN NOT clients.enable THEN 'disabled' ELSE 'active' END, "
          "COUNT(DISTINCT clients.id) FROM inbounds JOIN client_inbounds ON client_inbounds.inbound_id = "
          "inbounds.id "
          "JOIN clients ON clients.id = client_id LEFT JOIN client_traffics "
          "ON client_traffics.email = clients.email WHERE node_id IS NOT NULL GROUP BY 1, 2",
      values..., now)));
  for (const auto& [owner, state, count] : clients) {
    NodeCounts& found = counts[owner];
    (state == "depleted" ? found.Depleted : state == "disabled" ? found.Disabled : found.Active) = count;
  }
  return counts;
}

}  // namespace

Result<NodeCountsByKey> CountByNode(db::Handle& handle, UnixMs now) {
  NodeCountsByKey counts = TRY(countBy(handle, "'node:' || node_id", now));
  counts.erase("");  // this panel's own inbounds
  return counts;
}

Result<NodeCountsByKey> CountByPanel(db::Handle& handle, const std::string& ownGuid,
                                     const std::vector<std::string>& ambiguous, UnixMs now) {
  const std::string key =
      "CASE WHEN node_id IS NOT NULL AND (origin_node_guid = '' OR " + db::In(handle, "origin_node_guid") +
      ") THEN 'node:' || node_id WHEN origin_node_guid <> '' THEN origin_node_guid ELSE ? END";
  return countBy(handle, key, now, db::List(ambiguous), ownGuid);
}

}  // namespace store
