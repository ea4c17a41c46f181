// The default template of the core's configuration. Operators edit their own copy, the setting
// "xrayTemplateConfig". Until they have saved it, their panel uses this one: a change of it reaches their
// clients with the next update.
#pragma once

#include "base/json/json.h"

extern const char* const DefaultXrayTemplate;

// Returns DefaultXrayTemplate, parsed.
Result<json::value> GetDefaultXrayConfig();
