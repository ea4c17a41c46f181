// Updates the template's references to inbound tags, which are in routing rules and loopback outbounds, and
// to clients, which are in routing rules. Each function returns whether it changed the template.
#pragma once

#include "base/json/json.h"

namespace core {

bool RenameInboundTag(json::value& config, std::string_view from, std::string_view to);

// A rule that names no other inbound is deleted, whatever other conditions it has: without a tag it would
// apply to every inbound.
bool RemoveInboundTag(json::value& config, std::string_view tag);

// Renames a client in the rules that name him by his email.
bool RenameUser(json::value& config, std::string_view from, std::string_view to);

}  // namespace core
