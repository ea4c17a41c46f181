// A core's DNS section that somebody typed on its own, as for the JSON subscriptions.
#pragma once

#include "base/json.h"

namespace core {

// An object, or the list of its servers alone. A blank text is no section. Fails on what the core would not
// take, and on servers without an address.
Result<std::optional<json::object>> ParseDNS(std::string_view text);

}  // namespace core
