// The settings of a TUIC inbound that somebody wants to store.
#pragma once

#include "base/json.h"

// Gives names and numbers the form that the server reads, also those of the member "server", and refuses what
// it doesn't know.
Result<void> NormalizeTuicSettings(json::object& settings);
