/*
 * Collects what the database knows about whether clients are served, and which inbounds a node
 * carries. ReadServiceFacts loads the refused periods, joins clients with their attachments and
 * inbounds into one entry per email, then adds the traffic counters to entries that exist.
 * InboundsThroughCore starts from the ids that InboundsOn finds and takes out those that need no
 * core.
 */
#include "store/views/service.h"

#include <unordered_set>

#include "base/maps.h"
#include "db/record.h"
#include "model/inbounds/settings.h"
#include "model/traffic/client.h"
#include "store/inbounds/earlier.h"
#include "store/traffic/counters.h"

namespace store {

Sql HasOtherServers(UnixMs now) {
  // An expiry of 0 or less never ends, and a link whose expiry equals `now` no longer counts.
  return Sql().Add(
      "EXISTS (SELECT 1 FROM client_external_links AS link WHERE link.client_id = c.id AND link.enable "
      "AND (link.expiry_time <= 0 OR link.expiry_time > ?))",
      now);
}

Result<std::unordered_map<std::string, StoredService>> ReadServiceFacts(
    db::Handle& handle, const std::vector<std::string>& emails, UnixMs now) {
  std::unordered_map<std::string, StoredService> services;
  const auto refused = TRY(VoidPeriods(handle));
  Sql sql;
  // Values bind in the order of the text: `now` belongs to the condition in the SELECT list, so it
  // must be added before the emails.
  sql.Add("SELECT c.email, c.sub_id, c.enable, c.expiry_time, c.total_gb, c.created_at, ")
      .Add(HasOtherServers(now))
      .Add(
          ", COALESCE(i.id, 0), COALESCE(i.enable, FALSE), COALESCE(ci.created_at, 0) FROM clients AS c "
          "LEFT JOIN client_inbounds AS ci ON ci.client_id = c.id LEFT JOIN inbounds AS i "
          "ON i.id = ci.inbound_id WHERE " +
              db::In(handle, "c.email") + " ORDER BY i.id",
          db::List(emails));
  // A client with three attachments comes as three rows: his own facts are written again with the
  // same values, while each row can add a place.
  TRY(handle.Run(sql.Text, sql.Values, [&](const db::Row& row) {
    StoredService& service = services[std::string(row.Text(0))];
    ServiceFacts& facts = service.Facts;
    ServiceFacts::Place place;
    int column = 1;
    const auto next = [&](auto&... members) { (db::ReadColumn(row, column++, members), ...); };
    // The fold reads columns from left to right, starting at 1 after the email, so this order must
    // match the SELECT.
    next(service.SubID, facts.Enable, facts.ExpiryTime, facts.Total, facts.CreatedAt, facts.HasOtherServers,
         place.Inbound, place.Enable, place.Since);
    place.Refused = ValueIn(refused, place.Inbound).value_or(std::vector<ToldPeriod>());
    // The LEFT JOINs keep a client without attachments as one row with inbound 0; he gets an entry
    // but no place.
    if (place.Inbound != 0) facts.Places.push_back(std::move(place));
  }));
  // Whoever has used up his quota by what a master has told is ended by the charge.
  for (const ClientTraffic& traffic :
       TRY(db::Find<ClientTraffic>(handle, "WHERE " + db::In(handle, "email"), db::List(emails)))) {
    const auto service = services.find(traffic.Email);
    if (service == services.end()) continue;
    service->second.Facts.Used = UsedTraffic(traffic.Up, traffic.Down);
    service->second.Facts.EndedBy = traffic.EndedBy;
    service->second.Facts.LastOnline = traffic.LastOnline;
    service->second.Facts.LastSubFetch = traffic.LastSubFetch;
  }
  return services;
}

Result<std::vector<std::int64_t>> InboundsOn(db::Handle& handle, std::int64_t nodeId) {
  // NULL and 0 in node_id both stand for this panel.
  return handle.Query<std::int64_t>("SELECT id FROM inbounds WHERE COALESCE(node_id, 0) = ?", nodeId);
}

Result<std::map<std::string, std::int64_t>> InboundsOn(db::Handle& handle, std::int64_t nodeId,
                                                       const std::vector<std::string>& tags) {
  std::map<std::string, std::int64_t> ids;
  if (tags.empty()) return ids;
  Sql sql;
  sql.Add("SELECT tag, id FROM inbounds WHERE COALESCE(node_id, 0) = ?", nodeId)
      .Add(" AND " + db::In(handle, "tag"), db::List(tags));
  TRY(handle.Run(sql.Text, sql.Values,
                 [&](const db::Row& row) { ids.emplace(std::string(row.Text(0)), row.Integer(1)); }));
  return ids;
}

Result<std::vector<std::int64_t>> InboundsThroughCore(db::Handle& handle, std::int64_t nodeId) {
  auto ids = TRY(InboundsOn(handle, nodeId));
  std::unordered_set<std::int64_t> others;
  for (const auto& [id, protocol, text] : TRY((handle.Query<std::int64_t, std::string, std::string>(
           "SELECT id, protocol, settings FROM inbounds WHERE protocol IN ('amneziawg', 'mtproto')")))) {
    const json::value settings = SettingsWithoutClients(text);
    const bool isMtproto = protocol == "mtproto";
    if (isMtproto ? !MtprotoRoutesThroughXray(protocol, settings) : RunsInKernel(protocol, settings))
      others.insert(id);
  }
  // `others` is gathered across all nodes, so it may hold ids that aren't in `ids`; those change
  // nothing.
  std::erase_if(ids, [&](std::int64_t id) { return others.contains(id); });
  return ids;
}

}  // namespace store
