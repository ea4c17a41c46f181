// Finds the outbounds whose connections come back to this server and leave it by the same outbound again.
// They would go round until the core has no socket left for anybody.
#pragma once

#include "core/circles/own_inbounds.h"

namespace core {

// An outbound that leads to an inbound of this server is none, as long as the rules send its client
// elsewhere. `outbounds` are those of the whole configuration, as the first is the default route.
RefusedOutbounds FindOutboundCircles(const json::value& routing, const json::value& outbounds,
                                     const OwnInbounds& own);

}  // namespace core
