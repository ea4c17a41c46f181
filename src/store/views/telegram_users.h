// Who uses the Telegram bot: the users whose ids the clients have.
#pragma once

#include <map>

#include "db/handle.h"

namespace store {

// Returns the users of all clients that are attached to an inbound, each once.
Result<std::vector<std::int64_t>> GetTelegramUsers(db::Handle& handle);

// Like GetTelegramUsers, but counts only enabled inbounds.
Result<std::vector<std::int64_t>> GetTelegramUsersOfEnabledInbounds(db::Handle& handle);

// Returns the clients who have a user and were switched off for their limits: the user's id by their email.
Result<std::map<std::string, std::int64_t>> GetEndedClientsOfUsers(db::Handle& handle);

}  // namespace store
