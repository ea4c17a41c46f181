// The default template of the core's configuration. Operators edit their own copy, the setting
// "xrayTemplateConfig".
#pragma once

#include "base/json/json.h"

extern const char* const DefaultXrayTemplate;

// Returns DefaultXrayTemplate, parsed.
Result<json::value> GetDefaultXrayConfig();
