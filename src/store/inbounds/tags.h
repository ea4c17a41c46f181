// The names that the core's routing rules may use of the stored inbounds, and those that new ones get.
#pragma once

#include <unordered_set>

#include "model/inbounds/inbound.h"
#include "store/panel/settings.h"
#include "store/writer.h"

namespace store {

Result<std::vector<std::string>> GetInboundTags(db::Handle& handle);  // of all panels

// Under which clients of VLESS inbounds lend their own connection to the core, sorted.
Result<std::vector<std::string>> GetClientReverseTags(db::Handle& handle);

// Tags of the core's template, which no inbound may have. Reads the settings, so call it before a write
// begins.
using ReservedTags = std::unordered_set<std::string>;
Result<ReservedTags> GetReservedTags(const Settings& settings);

// The inbound's own tag, or one made of its port and transports when it has none or somebody else has it.
Result<std::string> ResolveInboundTag(Write& write, const Inbound& inbound, unsigned transports,
                                      const ReservedTags& reserved);

}  // namespace store
