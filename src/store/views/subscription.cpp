/*
 * Gathers the rows behind a subscription: clients with what belongs to them, inbounds with their
 * hosts, and the lookups that lead on from an inbound, host or node. ReadSubscribers loads the
 * clients first and then hands each related row to its owner through maps of pointers.
 * FindFallbackParent asks the table of fallbacks first and turns to the settings of inbounds only
 * if that finds nothing.
 */
#include "store/views/subscription.h"

#include <array>

#include "base/text/text.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/inbounds/settings.h"
#include "store/inbounds/rows.h"

namespace store {
namespace {

// Returns the destinations by which fallbacks lead to an inbound that only this machine reaches.
std::array<std::string, 4> destinationsOf(const Inbound& inbound) {
  const std::string& listen = inbound.Listen;
  std::array<std::string, 4> destinations;
  if (listen.starts_with('@') || listen.starts_with('/'))
    destinations.fill(listen.substr(0, listen.find(',')));  // the file's permissions may follow
  else
    for (std::size_t i = 0; const char* host : {"", "127.0.0.1:", "localhost:", "[::1]:"})
      destinations[i++] = host + std::to_string(inbound.Port);
  return destinations;
}

bool fallsBackTo(const Inbound& inbound, const std::string& destination) {
  const json::value settings = SettingsWithoutClients(inbound.Settings.Text);
  return std::ranges::any_of(Elements(settings, "fallbacks"), [&](const json::value& fallback) {
    return FindText(fallback, "dest") == destination;
  });
}

}  // namespace

Result<std::vector<Subscriber>> ReadSubscribers(db::Handle& handle, const std::string& subId) {
  std::vector<Subscriber> subscribers;
  // Without the first check, an empty id would match clients whose sub_id is empty.
  if (subId.empty() || !db::CanStoreText(handle, subId)) return subscribers;
  for (ClientRecord& record : TRY(db::Find<ClientRecord>(handle, "WHERE sub_id = ? ORDER BY id", subId)))
    subscribers.push_back({.Record = std::move(record)});
  if (subscribers.empty()) return subscribers;

  std::unordered_map<std::int64_t, Subscriber*> byId;
  std::unordered_map<std::string_view, Subscriber*> byEmail;
  // Both maps point into `subscribers`, and the keys of byEmail are views of its emails, so from
  // here on the vector must not grow and the emails must not change.
  for (Subscriber& one : subscribers) byId[one.Record.Id] = byEmail[one.Record.Email] = &one;

  // These are joins, as SQLite fills a temporary table whenever it runs an IN with a subquery. A client that
  // was added since the first query is missing in the maps.
  const auto ofThem = [](const char* key, const char* column) {
    return fmt::format("JOIN (SELECT {} AS owner FROM clients WHERE sub_id = ?) AS owners ON owner = {} ",
                       key, column);
  };
  // The text ends in a comma, so each use must append its own sort columns.
  const std::string byClient = ofThem("id", "client_id") + "ORDER BY owner, ";
  // For an unknown client, operator[] adds a null pointer, and the row is dropped.
  for (ClientInbound& row : TRY(db::Find<ClientInbound>(handle, byClient + "inbound_id", subId)))
    if (Subscriber* owner = byId[row.ClientId]) owner->Attachments.push_back(std::move(row));
  for (ClientExternalLink& row :
       TRY(db::Find<ClientExternalLink>(handle, byClient + "sort_index, id", subId)))
    if (Subscriber* owner = byId[row.ClientId]) owner->ExternalLinks.push_back(std::move(row));
  for (ClientTraffic& row : TRY(db::Find<ClientTraffic>(handle, ofThem("email", "email"), subId)))
    if (const auto owner = byEmail.find(row.Email); owner != byEmail.end())
      owner->second->Traffic = std::move(row);
  return subscribers;
}

Result<Subscriber> ReadSubscriber(db::Handle& handle, const std::string& email) {
  Subscriber subscriber;
  subscriber.Record = TRY(db::First<ClientRecord>(handle, "WHERE email = ?", email));
  subscriber.Attachments =
      TRY(db::Find<ClientInbound>(handle, "WHERE client_id = ? ORDER BY inbound_id", subscriber.Record.Id));
  return subscriber;
}

Result<SharedInbound> ReadSharedInbound(db::Handle& handle, std::int64_t id) {
  SharedInbound inbound;
  inbound.Row = TRY(GetInbound(handle, id));
  inbound.Hosts = TRY(db::Find<Host>(handle, "WHERE inbound_id = ? ORDER BY sort_order, id", id));
  return inbound;
}

Result<std::optional<Inbound>> FindFallbackParent(db::Handle& handle, const Inbound& child) {
  // Of several, one that is enabled comes first, and one that was deleted last.
  const auto [bare, ipv4, name, ipv6] = destinationsOf(child);
  // A row matches by child_id or, on the same node, by one of the four destinations. The rank
  // comes before sort_order, so an enabled parent (0) beats a disabled one (1) that has a lower
  // sort_order. A deleted parent (2) has a NULL i.id, which makes `i.id <> ?` NULL too, so it can
  // match only by child_id.
  const auto parents = TRY(handle.Query<std::int64_t>(
      "SELECT master_id FROM inbound_fallbacks f LEFT JOIN inbounds i ON i.id = master_id WHERE child_id = ? "
      "OR "
      "(i.id <> ? AND dest IN (?, ?, ?, ?) AND COALESCE(i.node_id, 0) = ?) "
      "ORDER BY CASE WHEN i.id IS NULL THEN 2 WHEN i.enable THEN 0 ELSE 1 END, f.sort_order, f.id LIMIT 1",
      child.Id, child.Id, bare, ipv4, name, ipv6, child.NodeID.value_or(0)));
  if (!parents.empty()) {
    auto found = TRY(db::Find<Inbound>(handle, "WHERE id = ?", parents.front()));
    if (found.empty()) return Inbound();
    return std::move(found.front());
  }
  if (!child.Listen.starts_with('@')) return std::nullopt;
  // The text search spares parsing the settings that don't mention fallbacks. Of several inbounds
  // that match, the lowest id wins, enabled or not.
  for (Inbound& candidate : TRY(db::Find<Inbound>(
           handle, "WHERE COALESCE(node_id, 0) = ? AND " + db::Contains(handle, "settings") + " ORDER BY id",
           child.NodeID.value_or(0), "\"fallbacks\"")))
    if (fallsBackTo(candidate, child.Listen)) return std::move(candidate);
  return std::nullopt;
}

Result<std::vector<std::int64_t>> InboundIdsOfUser(db::Handle& handle, std::int64_t userId) {
  return handle.Query<std::int64_t>("SELECT id FROM inbounds WHERE user_id = ? ORDER BY id", userId);
}

Result<HostPlaces> FindHostPlaces(db::Handle& handle, const std::vector<std::int64_t>& hostIds) {
  const std::string ids = db::List(hostIds);
  // The last condition keeps a host that exists and also has a tombstone from appearing twice, so
  // its current inbound counts. The ids are bound twice, once for each half.
  return handle.QueryAs<HostPlaces>("SELECT id, inbound_id FROM hosts WHERE " + db::InNumbers(handle, "id") +
                                        " UNION ALL SELECT host_id, inbound_id FROM host_tombstones WHERE " +
                                        db::InNumbers(handle, "host_id") +
                                        " AND host_id NOT IN (SELECT id FROM hosts)",
                                    ids, ids);
}

Result<NodeAddresses> ReadNodeAddresses(db::Handle& handle) {
  // A NULL address is skipped too, as its comparison with '' isn't true.
  return handle.QueryAs<NodeAddresses>("SELECT id, address FROM nodes WHERE address <> ''");
}

}  // namespace store
