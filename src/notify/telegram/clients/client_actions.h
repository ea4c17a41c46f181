// What happens when an admin presses a button to change one client. The buttons are those of
// client_screens.h.
#pragma once

#include "model/traffic/calendar.h"
#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

std::vector<Action> ClientActions(const ClientTools& tools);

// Returns a client's expiry after `days` more days, or 0 (never) if `days` is 0. Without an expiry, or with
// one that has passed, the days begin with his next use.
UnixMs ExtendExpiry(UnixMs current, std::int64_t days, UnixMs now, const Calendar& calendar);

}  // namespace notify::telegram
