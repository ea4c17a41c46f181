// The core's gRPC API.
#pragma once

#include "standin_core/core.h"

namespace standin {

// Serves the API on a free local port until the process exits, and returns the port.
std::int64_t ServeApi(Core& core, Control& control);

}  // namespace standin
