// Carries out a plan of live changes on the running core.
#pragma once

#include "core/hot_diff.h"
#include "core/loader.h"

namespace core {

// Removals before additions, outbounds before inbounds, users after inbounds, routing last. Ends at the first
// failure, which it logs; what went before stays done.
bool ApplyHotDiff(CoreApi& api, Loader& loader, const HotDiff& diff);

// These replace what is in their way.
Result<void> AddUserReconciling(CoreApi& api, const UserOp& user);
Result<void> AddInboundReconciling(CoreApi& api, const Built& inbound, const std::string& tag);
Result<void> AddOutboundReconciling(CoreApi& api, const Built& outbound, const std::string& tag);

}  // namespace core
