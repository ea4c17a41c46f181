// The options of the XHTTP transport, as mihomo names them.
#pragma once

#include "base/json/json.h"

namespace subscription::clash {

// Returns "xhttp-opts" for the core's "xhttpSettings". May be empty.
json::object BuildXhttpClashOpts(const json::value& settings);

}  // namespace subscription::clash
