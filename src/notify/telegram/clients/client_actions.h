// What happens when an admin presses a button to change one client. The buttons are those of
// client_screens.h.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

std::vector<Action> ClientActions(const ClientTools& tools);

// Returns the expiry of a client that gets this many more days; for 0 days it gets none. They begin with its
// next use if it has no date yet, or one that has passed.
UnixMs ExtendExpiry(UnixMs current, std::int64_t days, UnixMs now);

}  // namespace notify::telegram
