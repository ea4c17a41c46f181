// What is stored under the tag of an outbound, or leads to one: the panel's own requests, those to nodes,
// MTProto inbounds, and traffic counters.
#pragma once

#include <map>

#include "store/panel/settings.h"

namespace store {

using OutboundRenames = std::map<std::string, std::string, std::less<>>;  // new tags by the old ones

// Has all references follow outbounds that get other tags in the same write.
Result<void> RenameOutbounds(Write& write, const Settings& settings, const OutboundRenames& renames);

}  // namespace store
