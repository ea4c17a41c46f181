// Validation of the panel's settings.
#pragma once

#include <span>

#include "model/panel/all_setting.h"

namespace store {

// Returns the error of the first rule that is violated, and normalizes URL paths to begin and end with "/".
// If `keys` isn't empty, only the rules that involve one of them are checked, so that a fault elsewhere
// doesn't block a repair. `panelPort` is the port that the panel listens on, which may differ from WebPort.
Result<void> CheckValid(AllSetting& settings, std::int64_t panelPort, std::span<const std::string> keys = {});

// CheckValid leaves the following out, as values that were stored without these checks must not block the
// other settings.

// Fails if the subscription server would refuse every request because of this domain.
Result<void> CheckSubDomain(const std::string& domain);

// Fails unless these are bare mail addresses, or local users. The mail server gets them as they are.
Result<void> CheckRecipients(const std::string& list);

}  // namespace store
