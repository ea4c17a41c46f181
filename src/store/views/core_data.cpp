/*
 * Gathers what the core's configuration is made of, and looks up traffic rows by email for the
 * panel's own protocol servers. ReadCoreData reads the parts that must agree in one snapshot and
 * then adds the panel's outbound and the nodes. Clients come from a single joined query and are
 * sorted into their inbounds while its rows arrive.
 */
#include "store/views/core_data.h"

#include "base/text/text.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/panel/xray_template.h"
#include "model/protocols.h"
#include "store/inbounds/fallbacks.h"
#include "store/inbounds/served.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

// Completed by the names of the protocols whose clients the core never meets.
constexpr const char* selectClients =
    "SELECT link.inbound_id, client.email, client.uuid, "
    "CASE WHEN link.password_override <> '' THEN link.password_override ELSE client.password END, "
    "link.flow_override, client.reverse, client.auth, client.wg_public_key, client.wg_allowed_ips, "
    "client.wg_pre_shared_key, client.wg_keep_alive, client.enable, traffic.enable "
    "FROM client_inbounds link "
    "JOIN inbounds ON inbounds.id = link.inbound_id "
    "JOIN clients client ON client.id = link.client_id "
    "LEFT JOIN client_traffics traffic ON traffic.email = client.email "
    "WHERE inbounds.enable AND inbounds.node_id IS NULL "
    "AND inbounds.protocol NOT IN ('{}') "
    "ORDER BY link.inbound_id, client.id";

// Columns are read by position: 0 is the inbound, which readClients takes, 1 to 11 fill the
// members in the order of the calls, and 12 is the state of the traffic row. A column added to
// selectClients must be added here at the same place.
CoreClient readClient(const db::Row& row) {
  CoreClient client;
  int column = 1;
  const auto next = [&](auto& member) { db::ReadColumn(row, column++, member); };
  next(client.Email), next(client.UUID), next(client.Password), next(client.Flow), next(client.Reverse);
  next(client.Auth), next(client.PublicKey), next(client.AllowedIPs), next(client.PreSharedKey);
  next(client.KeepAlive), next(client.Enable);
  // The traffic row is joined from the left, so it may be missing. A client without one has NULL
  // here and doesn't count as used up.
  client.UsedUp = !row.IsNull(column) && row.Integer(column) == 0;
  return client;
}

Result<void> readClients(db::Handle& handle, CoreData& data) {
  std::pair<std::int64_t, std::vector<CoreClient>*> current;
  // The separator brings the inner quotes and the query the outer ones: names a and b become NOT
  // IN ('a', 'b').
  const auto others = ProtocolsWhere(
      [](const auto& protocol) { return !protocol.OwnServer.empty() && protocol.Relays.Count == 0; });
  return handle.Run(fmt::format(selectClients, Join(others, "', '")), {}, [&](const db::Row& row) {
    const std::int64_t inbound = row.Integer(0);
    // Rows come ordered by inbound, so the map is asked once per inbound and not once per client.
    // The pointer stays valid when the map grows, because std::unordered_map doesn't move its
    // elements.
    if (!current.second || current.first != inbound) current = {inbound, &data.Clients[inbound]};
    current.second->push_back(readClient(row));
  });
}

Result<std::vector<NodeEgress>> readNodes(db::Handle& handle) {
  std::vector<NodeEgress> nodes;
  TRY(handle.Run("SELECT id, outbound_tag FROM nodes WHERE enable AND outbound_tag <> '' ORDER BY id", {},
                 [&](const db::Row& row) {
                   nodes.push_back({row.Integer(0), std::string(row.Text(1))});
                 }));
  return nodes;
}

}  // namespace

Result<CoreData> ReadCoreData(db::Database& database, const Settings& settings) {
  CoreData data;
  // One snapshot, so that an inbound from before a change is never combined with its clients or rules from
  // after it.
  TRY(database.Snapshot([&](db::Handle& handle) -> Result<void> {
    data.Template = TRY(settings.GetStored(handle, XrayTemplateKey)).value_or(DefaultXrayTemplate);
    data.Inbounds = TRY(GetServedInbounds(handle));
    data.Fallbacks = TRY(BuildAllFallbacksJSON(handle));
    data.TrafficRows =
        TRY(handle.QueryAs<decltype(data.TrafficRows)>("SELECT email, id FROM client_traffics"));
    return readClients(handle, data);
  }));

  // These two are read after the snapshot has ended, so they may already show a change that the
  // inbounds above don't.
  data.PanelOutbound = TRY(settings.Get<&AllSetting::PanelOutbound>());
  data.Nodes = TRY(readNodes(database));
  return data;
}

// Emails without a traffic row are missing from the result, so callers must expect to find fewer
// entries than they asked for.
Result<ServedTraffics> GetServedTraffics(db::Handle& handle, const std::vector<std::string>& emails) {
  ServedTraffics traffics;
  if (emails.empty()) return traffics;
  for (auto& [id, enable, email] : TRY((handle.Query<std::int64_t, bool, std::string>(
           "SELECT id, enable, email FROM client_traffics WHERE " + db::In(handle, "email"),
           db::List(emails)))))
    traffics.emplace(std::move(email), ServedTraffic{id, enable});
  return traffics;
}

}  // namespace store
