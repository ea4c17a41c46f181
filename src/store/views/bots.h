// What the chat bots ask about clients.
#pragma once

#include <map>
#include <unordered_map>

#include "db/handle.h"

namespace store {

// What a client's card in a chat tells beside his traffic row.
struct CardDetails {
  bool Enable = false;  // as the operator has set it, and all entries of the client say
  std::vector<std::int64_t> InboundIds;  // ascending
};

// Returns the details by email. Omits clients that are not in the directory.
Result<std::unordered_map<std::string, CardDetails>> GetCardDetails(db::Handle& handle,
                                                                    const std::vector<std::string>& emails);

// Returns the users of all clients that are attached to an inbound, each once.
Result<std::vector<std::int64_t>> GetTelegramUsers(db::Handle& handle);

// Like GetTelegramUsers, but counts only enabled inbounds.
Result<std::vector<std::int64_t>> GetTelegramUsersOfEnabledInbounds(db::Handle& handle);

// Returns the clients who have a user and were switched off for their limits: the user's id by their email.
Result<std::map<std::string, std::int64_t>> GetEndedClientsOfUsers(db::Handle& handle);

}  // namespace store
