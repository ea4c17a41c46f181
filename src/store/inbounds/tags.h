// Tags, the names by which the core's routing rules refer to inbounds: listing them, and choosing a free one.
#pragma once

#include <unordered_set>

#include "model/inbounds/inbound.h"
#include "store/panel/settings.h"
#include "store/writer.h"

namespace store {

// Returns the tags of all inbounds, including those on nodes, ordered by inbound id.
Result<std::vector<std::string>> GetInboundTags(db::Handle& handle);

// Returns the id of the inbound with exactly this tag, or nullopt.
Result<std::optional<std::int64_t>> FindInboundIdByTag(db::Handle& handle, const std::string& tag);

// Returns the distinct reverse-proxy tags of the clients of VLESS inbounds, sorted.
Result<std::vector<std::string>> GetClientReverseTags(db::Handle& handle);

// The tags that the core's template uses, which no inbound may have.
using ReservedTags = std::unordered_set<std::string>;

// Reads the panel's settings, so call it before a write begins.
Result<ReservedTags> GetReservedTags(const Settings& settings);

// Returns the inbound's own tag if it has one that is free. Otherwise returns a free tag composed of its
// port, node and transports.
Result<std::string> ResolveInboundTag(Write& write, const Inbound& inbound, unsigned transports,
                                      const ReservedTags& reserved);

// Keeps an inbound managed by LDAP when its tag changes: the setting "ldapInboundTags" names it. Fails if the
// new tag has a comma, which separates tags there.
Result<void> RenameManagedTag(Write& write, const std::string& from, const std::string& to);

}  // namespace store
