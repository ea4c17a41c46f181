// What the core can run when some of its relays could not be replaced.
#pragma once

#include "core/live/server_relays.h"

namespace core {

// Returns `next` with the running relays in place of those deferred changes. Inbounds on the same addresses
// keep their running form, too.
Config WithDeferredRelays(const Config& running, const Config& next, const RelayChanges& deferred);

// Whether the inbounds have the same tag, or can't listen at the same time.
bool ExcludeEachOther(const InboundConfig& a, const InboundConfig& b);

}  // namespace core
