// The core's rules for an inbound.
#pragma once

#include "standin_core/document.h"

namespace standin {

// Fails for what the core's loader refuses.
Result<void> LoadInbound(const json::object& inbound);

// Fails for what the core refuses when it creates a loaded inbound.
Result<void> CreateInbound(const json::object& inbound);

}  // namespace standin
