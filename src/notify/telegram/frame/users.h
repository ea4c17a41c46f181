// Who a Telegram user is to this panel.
#pragma once

#include "notify/telegram/frame/actions.h"
#include "store/directory/rows.h"

namespace notify::telegram {

// Whether a client of the panel has this Telegram id.
bool IsClient(db::Handle& database, std::int64_t user);

// Returns the client with this traffic row. Returns nullopt if there is none any more, or none of the actor's
// own if that is no admin.
std::optional<NamedClient> FindClient(db::Handle& database, const Actor& by, std::int64_t id);

}  // namespace notify::telegram
