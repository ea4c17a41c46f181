// Which value of an inbound the core complains of, so that the form can mark it.
#pragma once

#include "core/config/document.h"

namespace core {

// Returns the key of the value, or "" if the core's words don't tell. They may change with its releases.
std::string MemberToBlame(const InboundConfig& inbound, std::string_view complaint);

}  // namespace core
