// Validation of the panel's settings.
#pragma once

#include <span>

#include "model/panel/all_setting.h"

namespace store {

// Returns the error of the first rule that is violated, and normalizes URL paths to begin and end with "/".
// If `keys` isn't empty, only the rules that involve one of them are checked, so that a fault elsewhere
// doesn't block a repair. `panelPort` is the port that the panel listens on, which may differ from WebPort.
Result<void> CheckValid(AllSetting& settings, std::int64_t panelPort, std::span<const std::string> keys = {});

// Fails if the subscription server would refuse every request because of this domain. CheckValid leaves that
// out: a domain that was stored without this check must not block the other settings.
Result<void> CheckSubDomain(const std::string& domain);

}  // namespace store
