// The page /debug/vars.
#pragma once

#include "standin_core/core.h"

namespace standin {

// At "host:port", which no other process may have. It ends with the process.
Result<void> ServeMetrics(const std::string& address, Core& core, Control& control);

}  // namespace standin
