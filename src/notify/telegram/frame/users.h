// Who a Telegram user is to this panel.
#pragma once

#include "store/directory/rows.h"

namespace notify::telegram {

// Whether a client of the panel has this Telegram id.
bool IsClient(db::Handle& database, std::int64_t user);

// Whether the client with exactly this email has this Telegram id.
bool OwnsClient(db::Handle& database, std::int64_t user, const std::string& email);

}  // namespace notify::telegram
