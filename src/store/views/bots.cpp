/*
 * Reads clients from the database for the chat bots, with one query per function and no state
 * between calls.
 */
#include "store/views/bots.h"

#include "db/expressions.h"
#include "model/traffic/client.h"

namespace store {

Result<std::unordered_map<std::string, CardDetails>> GetCardDetails(db::Handle& handle,
                                                                    const std::vector<std::string>& emails) {
  std::unordered_map<std::string, CardDetails> details;
  // The left join gives one row per attached inbound, and a single row with 0 for a client without
  // any. A client on inbounds 3 and 7 thus comes twice and collects [3, 7].
  for (auto& [email, enable, inbound] : TRY((handle.Query<std::string, bool, std::int64_t>(
           "SELECT email, enable, COALESCE(inbound_id, 0) FROM clients "
           "LEFT JOIN client_inbounds ON client_id = clients.id WHERE " +
               db::In(handle, "email") + " ORDER BY inbound_id",
           db::List(emails))))) {
    CardDetails& client = details[std::move(email)];
    client.Enable = enable;
    if (inbound != 0) client.InboundIds.push_back(inbound);
  }
  return details;
}

Result<std::vector<std::int64_t>> GetTelegramUsers(db::Handle& handle) {
  // Grouping names a user with several clients once, placed by his lowest client id: clients 1, 2,
  // 3 of users 50, 40, 50 give 50, 40.
  return handle.Query<std::int64_t>(
      "SELECT tg_id FROM clients WHERE tg_id <> 0 AND id IN (SELECT client_id FROM client_inbounds) "
      "GROUP BY tg_id ORDER BY MIN(id)");
}

Result<std::vector<std::int64_t>> GetTelegramUsersOfEnabledInbounds(db::Handle& handle) {
  return handle.Query<std::int64_t>(
      "SELECT tg_id FROM clients WHERE tg_id <> 0 AND id IN (SELECT client_id FROM client_inbounds "
      "JOIN inbounds ON inbounds.id = inbound_id WHERE inbounds.enable) GROUP BY tg_id ORDER BY MIN(id)");
}

Result<std::map<std::string, std::int64_t>> GetEndedClientsOfUsers(db::Handle& handle) {
  // Negative ids are left out here, while the queries above take any id but 0.
  return handle.QueryAs<std::map<std::string, std::int64_t>>(
      fmt::format("SELECT clients.email, tg_id FROM clients JOIN client_traffics own "
                  "ON own.email = clients.email WHERE tg_id > 0 AND {}",
                  EndedByLimits));
}

}  // namespace store
