// Carries out a plan of live changes on the running core.
#pragma once

#include "core/live/diff.h"
#include "core/program/loader.h"

namespace core {

// What the plan adds, as the running core takes it. Runs the loader, unless only users change. Absent after a
// failure, which it logs.
std::optional<BuiltPieces> BuildHotDiff(Loader& loader, const HotDiff& diff);

// Removals before additions, outbounds before inbounds, users after inbounds, routing last. Ends at the first
// failure, which it logs; what went before stays done.
bool ApplyHotDiff(CoreApi& api, const HotDiff& diff, const BuiltPieces& built);

// These replace what is in their way.
Result<void> AddUserReconciling(CoreApi& api, const UserOp& user);
Result<void> AddInboundReconciling(CoreApi& api, const Built& inbound, const std::string& tag);
Result<void> AddOutboundReconciling(CoreApi& api, const Built& outbound, const std::string& tag);

}  // namespace core
