/*
 * Lists the Telegram ids of attached clients, merging clients that share one and ordering by the
 * lowest client id: if clients 3 and 7 share an id, it appears once, in the place of 3.
 */
#include "store/views/telegram_users.h"

namespace store {

Result<std::vector<std::int64_t>> GetTelegramUsers(db::Handle& handle) {
  return handle.Query<std::int64_t>(
      "SELECT tg_id FROM clients WHERE tg_id <> 0 AND id IN (SELECT client_id FROM client_inbounds) "
      "GROUP BY tg_id ORDER BY MIN(id)");
}

Result<std::vector<std::int64_t>> GetTelegramUsersOfEnabledInbounds(db::Handle& handle) {
  return handle.Query<std::int64_t>(
      "SELECT tg_id FROM clients WHERE tg_id <> 0 AND id IN (SELECT client_id FROM client_inbounds "
      "JOIN inbounds ON inbounds.id = inbound_id WHERE inbounds.enable) GROUP BY tg_id ORDER BY MIN(id)");
}

}  // namespace store
