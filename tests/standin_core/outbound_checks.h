// The core's rules for an outbound.
#pragma once

#include "standin_core/document.h"

namespace standin {

// Fails for what the core's loader refuses.
Result<void> LoadOutbound(const json::object& outbound);

// Fails for what the core refuses when it creates a loaded outbound.
Result<void> CreateOutbound(const json::object& outbound);

}  // namespace standin
