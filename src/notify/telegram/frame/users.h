// Who a Telegram user is to this panel.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// Whether a client of the panel has this Telegram id.
bool IsClient(const PanelServices& panel, std::int64_t user);

// Whether the client with exactly this email has this Telegram id.
bool OwnsClient(const PanelServices& panel, std::int64_t user, const std::string& email);

}  // namespace notify::telegram
