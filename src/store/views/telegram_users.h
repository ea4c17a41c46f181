// Who uses the Telegram bot: the users whose ids the clients have.
#pragma once

#include "db/handle.h"

namespace store {

// Returns the users of all clients that are attached to an inbound, each once.
Result<std::vector<std::int64_t>> GetTelegramUsers(db::Handle& handle);

// Like GetTelegramUsers, but counts only enabled inbounds.
Result<std::vector<std::int64_t>> GetTelegramUsersOfEnabledInbounds(db::Handle& handle);

}  // namespace store
