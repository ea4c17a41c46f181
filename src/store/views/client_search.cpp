/*
 * Builds one SQL query from the optional parts of a search, then adds what each client found has
 * used. The text and the inbound narrow the rows, and the order puts the best match first. Usage
 * comes from a second query over the emails of the page, so its cost is bound by the page size.
 */
#include "store/views/client_search.h"

#include "base/text/text.h"
#include "store/traffic/rows.h"
#include "store/views/link_search.h"

namespace store {

Result<std::vector<FoundClient>> SearchClients(db::Handle& handle, const ClientSearch& search, UnixMs now) {
  Sql sql;
  sql.Add(
      "SELECT c.email, COALESCE(i.remark, ''), c.total_gb, c.expiry_time FROM clients AS c "
      "LEFT JOIN client_inbounds AS ci ON ci.client_id = c.id LEFT JOIN inbounds AS i "
      "ON i.id = ci.inbound_id WHERE ");
  const std::string text = Trim(search.Text);
  // The parenthesis that opens here is closed below under the same condition. It keeps the OR of a
  // link inside, so that the inbound condition applies to both.
  if (!text.empty())
    sql.Add("(").Add(ContainsText(handle, {"(c.email || ' ' || COALESCE(i.remark, ''))"}, text));
  if (IsLink(text)) sql.Add(" OR ").Add(IsLinkOf(handle, text));
  if (!text.empty()) sql.Add(") AND ");
  // Without an inbound, a client on inbounds 3 and 7 yields only the row of 3. One on none has a
  // NULL i.id, which no comparison matches, so he stays.
  if (search.InboundId) sql.Add("ci.inbound_id = ?", *search.InboundId);
  else
    // Compared with i.id, as SQLite would otherwise look for it before the text.
    sql.Add(
        "NOT EXISTS (SELECT 1 FROM client_inbounds AS earlier WHERE earlier.client_id = c.id "
        "AND earlier.inbound_id < i.id)");
  sql.Add(" ORDER BY ");
  if (!text.empty()) sql.Add(BestMatchFirst(handle, "c.email", text)).Add(", ");
  sql.Add("i.id IS NULL, i.id, c.id LIMIT ? OFFSET ?", search.Most, search.Offset);

  std::vector<FoundClient> clients;
  std::vector<std::string> emails;
  TRY(handle.Run(sql.Text, sql.Values, [&](const db::Row& row) {
    clients.push_back({.Email = emails.emplace_back(row.Text(0)),
                       .Remark = std::string(row.Text(1)),
                       .Total = row.Integer(2),
                       .ExpiryTime = row.Integer(3)});
  }));
  for (const ClientTraffic& traffic : TRY(GetActiveClientTraffics(handle, emails, now))) {
    const auto client = std::ranges::find(clients, traffic.Email, &FoundClient::Email);
    if (client != clients.end()) client->Used = traffic.Up + traffic.Down;
  }
  return clients;
}

Result<std::int64_t> CountClients(db::Handle& handle) {
  return TRY(handle.Query<std::int64_t>("SELECT COUNT(*) FROM clients")).at(0);
}

}  // namespace store
