// The core's configuration as the panel ships it. Operators edit their own copy, the setting
// "xrayTemplateConfig".
#pragma once

#include "base/json.h"

extern const char* const DefaultXrayTemplate;

Result<json::value> GetDefaultXrayConfig();
