#include "store/views/client_states.h"

#include "db/expressions.h"

namespace store {

Result<ClientStates> GetClientStates(db::Handle& handle, const std::vector<std::string>& emails) {
  ClientStates states;
  for (auto& [email, enable, inbound] : TRY((handle.Query<std::string, bool, std::int64_t>(
           "SELECT email, enable, COALESCE(inbound_id, 0) FROM clients "
           "LEFT JOIN client_inbounds ON client_id = clients.id WHERE " +
               db::In(handle, "email") + " ORDER BY inbound_id",
           db::List(emails))))) {
    ClientState& state = states[std::move(email)];
    state.Enable = enable;
    if (inbound != 0) state.InboundIds.push_back(inbound);
  }
  return states;
}

}  // namespace store
