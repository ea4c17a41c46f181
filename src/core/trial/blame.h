// Which value of an inbound the core complains of, so that the form can mark it.
#pragma once

#include "core/config/document.h"

namespace core {

// Returns a fault without a field if the core's words don't tell. They may change with its releases.
Fault FaultOf(const InboundConfig& inbound, std::string_view complaint);

}  // namespace core
