// The core's gRPC API.
#pragma once

#include "standin_core/core.h"

namespace standin {

// Serves it on a free port of this machine and answers the port. It ends with the process.
std::int64_t ServeApi(Core& core, Control& control);

}  // namespace standin
