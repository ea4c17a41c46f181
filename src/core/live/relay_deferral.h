// What the core can run when some of its relays could not be replaced.
#pragma once

#include <set>

#include "core/live/server_relays.h"

namespace core {

// Returns `next` with the running relays in place of those deferred changes. Whatever in `next` depends on
// them keeps its running form too: inbounds on the same address, and the routing if its rules follow a tag
// that has not changed yet.
Config WithDeferredRelays(const Config& running, const Config& next, const RelayChanges& deferred);

// The rules without inbound tags, which apply to every inbound.
enum class OtherRules { Ignored, Included };

// Whether the routing rules for these inbound tags differ.
bool RoutingRulesDiffer(const RawJson& running, const RawJson& next, const std::set<std::string>& inboundTags,
                        OtherRules others);

// Whether the inbounds have the same tag, or can't listen at the same time.
bool ExcludeEachOther(const InboundConfig& a, const InboundConfig& b);

}  // namespace core
