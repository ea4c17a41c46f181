// A client's core refuses a whole configuration for one value that it doesn't know.
#pragma once

#include <optional>

#include "base/json.h"

namespace subscription {

// Respells or removes such values in an outbound. Returns nullopt if the core no longer has its transport.
std::optional<json::object> AcceptableOutbound(json::object outbound);

}  // namespace subscription
