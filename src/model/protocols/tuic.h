// Validates and normalizes the settings of a TUIC inbound before they are stored.
#pragma once

#include "base/json.h"

// Normalizes the congestion controller, log level, UDP relay mode and maximum packet size, both at the top
// level and in "server". Fails for an unsupported value, and may have changed other fields by then.
Result<void> NormalizeTuicSettings(json::object& settings);
