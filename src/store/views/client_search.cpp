#include "store/views/client_search.h"

#include "base/text.h"
#include "store/traffic/rows.h"
#include "store/views/text_search.h"

namespace store {
namespace {

// Who is on which inbound: each client once.
Sql firstInbounds(const ClientSearch& search) {
  if (search.InboundId)
    return Sql().Add("SELECT client_id, inbound_id FROM client_inbounds WHERE inbound_id = ?",
                     *search.InboundId);
  return Sql().Add("SELECT client_id, MIN(inbound_id) AS inbound_id FROM client_inbounds GROUP BY client_id");
}

}  // namespace

Result<std::vector<FoundClient>> SearchClients(db::Handle& handle, const ClientSearch& search, UnixMs now) {
  Sql sql;
  sql.Add("SELECT c.email, i.remark, c.enable, c.total_gb, c.expiry_time FROM (").Add(firstInbounds(search));
  sql.Add(") AS f JOIN clients AS c ON c.id = f.client_id JOIN inbounds AS i ON i.id = f.inbound_id");
  if (const std::string text = Trim(search.Text); !text.empty())
    sql.Add(" WHERE ").Add(ContainsText(handle, {"(c.email || ' ' || i.remark)"}, text));
  sql.Add(" ORDER BY i.id, c.id LIMIT ? OFFSET ?", search.Most, search.Offset);

  std::vector<FoundClient> clients;
  std::vector<std::string> emails;
  TRY(handle.Run(sql.Text, sql.Values, [&](const db::Row& row) {
    clients.push_back({.Email = emails.emplace_back(row.Text(0)),
                       .Remark = std::string(row.Text(1)),
                       .Enable = row.Integer(2) != 0,
                       .Total = row.Integer(3),
                       .ExpiryTime = row.Integer(4)});
  }));
  for (const ClientTraffic& traffic : TRY(GetActiveClientTraffics(handle, emails, now))) {
    const auto client = std::ranges::find(clients, traffic.Email, &FoundClient::Email);
    if (client != clients.end()) client->Used = traffic.Up + traffic.Down;
  }
  return clients;
}

Result<std::int64_t> CountAttachedClients(db::Handle& handle) {
  return TRY(handle.Query<std::int64_t>("SELECT COUNT(DISTINCT client_id) FROM client_inbounds")).at(0);
}

}  // namespace store
