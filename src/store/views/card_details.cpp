/*
 * Gathers the rows of clients and their inbounds into one entry per email, with a single query.
 */
#include "store/views/card_details.h"

#include "db/expressions.h"

namespace store {

Result<std::unordered_map<std::string, CardDetails>> GetCardDetails(db::Handle& handle,
                                                                    const std::vector<std::string>& emails) {
  std::unordered_map<std::string, CardDetails> details;
  for (auto& [email, enable, inbound] : TRY((handle.Query<std::string, bool, std::int64_t>(
           "SELECT email, enable, COALESCE(inbound_id, 0) FROM clients "
           "LEFT JOIN client_inbounds ON client_id = clients.id WHERE " +
               db::In(handle, "email") + " ORDER BY inbound_id",
           db::List(emails))))) {
    // Creates the entry at an email's first row and finds it again at later ones, so a client
    // without inbounds still gets one, with an empty list.
    CardDetails& client = details[std::move(email)];
    client.Enable = enable;
    if (inbound != 0) client.InboundIds.push_back(inbound);
  }
  return details;
}

}  // namespace store
