// Parses a "dns" section that is entered separately from the template, as for the JSON subscriptions.
#pragma once

#include "base/json/json.h"

namespace core {

// Accepts the section as an object, or just the array of its servers. Returns nullopt for a blank text. Fails
// for values that the core would refuse, and if there is no server or one has no address.
Result<std::optional<json::object>> ParseDNS(std::string_view text);

}  // namespace core
