// Where the operator's template names inbounds by their tags: routing rules and loopback outbounds. Each
// answers whether it changed the template.
#pragma once

#include "base/json.h"

namespace core {

bool RenameInboundTag(json::value& config, std::string_view from, std::string_view to);

// A rule that was about this inbound alone goes. One that also asks for something else stays, and then counts
// for every inbound.
bool RemoveInboundTag(json::value& config, std::string_view tag);

}  // namespace core
