// The XHTTP options beyond path and host that a client needs.
#pragma once

#include "base/json.h"

namespace subscription {

// Picks the options from "xhttpSettings". Leaves out defaults, and what concerns only the server.
json::object BuildXhttpExtra(const json::object& settings);

}  // namespace subscription
