// The XHTTP options beyond path and host that a client needs.
#pragma once

#include "base/json/json.h"

namespace subscription {

// Picks the options from "xhttpSettings". Leaves out defaults and the options of the server's side.
json::object BuildXhttpExtra(const json::object& settings);

}  // namespace subscription
