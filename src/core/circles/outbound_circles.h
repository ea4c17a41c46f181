// Finds the outbounds whose connections come back to this server and leave it by the same outbound again.
// They would go round until the core has no socket left for anybody.
#pragma once

#include "core/circles/own_inbounds.h"

namespace core {

// An outbound that leads to an inbound of this server is none, as long as the rules send its client
// elsewhere. `outbounds` are those of the whole configuration, as the first is the default route.
RefusedOutbounds FindOutboundCircles(const json::value& routing, const json::value& outbounds,
                                     const OwnInbounds& own);

// Returns whether this machine itself connects to what the tunnel forwards to. A rule that names the tunnel
// is taken to be meant for all of that.
bool LeavesDirectly(const json::value& routing, const json::value& outbounds, const OwnInbound& tunnel);

}  // namespace core
