// What the settings page may hold.
#pragma once

#include <span>

#include "model/panel/all_setting.h"

namespace store {

// Answers the first broken rule, and gives the paths their slashes. With keys only the rules that look at one
// of them count, so that a fault elsewhere doesn't stop a repair. The panel listens on panelPort, whatever
// the settings say.
Result<void> CheckValid(AllSetting& settings, std::int64_t panelPort, std::span<const std::string> keys = {});

}  // namespace store
