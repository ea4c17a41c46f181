// The core's metrics page, /debug/vars.
#pragma once

#include "standin_core/core.h"

namespace standin {

// Serves the page at "host:port" until the process exits. Fails if the port is in use.
Result<void> ServeMetrics(const std::string& address, Core& core, Control& control);

}  // namespace standin
