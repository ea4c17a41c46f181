// Who a Telegram user is to this panel.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

bool IsAdmin(const Tools& tools, std::int64_t user);

// Whether a client of the panel has this Telegram id.
bool IsClient(const Tools& tools, std::int64_t user);

// Whether the client with exactly this email has this Telegram id.
bool OwnsClient(const Tools& tools, std::int64_t user, const std::string& email);

}  // namespace notify::telegram
