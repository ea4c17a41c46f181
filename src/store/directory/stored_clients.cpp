/*
 * Loads the directory rows of some clients with their inbound ids in one query, then answers
 * lookups from memory. Read fills both maps, and Find and InboundsOf never query again, so they
 * show the state at the time of reading.
 */
#include "store/directory/stored_clients.h"

#include "base/maps.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "db/record.h"

namespace store {

// Every change of a client reads this twice, so rows and attachments come in one statement.
Result<StoredClients> StoredClients::Read(db::Handle& handle, const std::vector<std::string>& emails) {
  StoredClients clients;
  if (emails.empty()) return clients;
  const db::Table& table = db::TableOf<ClientRecord>();
  // The joined ids are selected after the table's own columns, so the column count is their index.
  const int attachments = static_cast<int>(table.Columns.size());
  const std::string ids = fmt::format("(SELECT {} FROM client_inbounds WHERE client_id = clients.id)",
                                      db::JoinedExpr(handle, "inbound_id"));
  const auto read = [&](const db::Row& row) {
    ClientRecord client;
    db::Read(table, row, &client);
    for (const std::string& id : CommaList(row.Text(attachments)))
      clients.Inbounds[client.Id].push_back(ParseInteger(id).value_or(0));
    // The key needs its own copy, since the record is moved into the same map element.
    std::string email = client.Email;
    clients.Rows.emplace(std::move(email), std::move(client));
  };
  TRY(handle.Run(db::SelectSqlWith(table, ids, "WHERE " + db::In(handle, "email")),
                 std::array<db::Value, 1>{db::List(emails)}, read));
  // Equality compares these lists in order, so two reads of the same attachments must sort alike.
  for (auto& [client, inbounds] : clients.Inbounds) std::ranges::sort(inbounds);
  return clients;
}

// The pointer refers into Rows and is valid only while that element exists.
const ClientRecord* StoredClients::Find(const std::string& email) const {
  const auto row = Rows.find(email);
  return row == Rows.end() ? nullptr : &row->second;
}

std::vector<std::int64_t> StoredClients::InboundsOf(const ClientRecord& client) const {
  return ValueIn(Inbounds, client.Id).value_or(std::vector<std::int64_t>());
}

}  // namespace store
