// Applies a HotDiff to the running core through its API.
#pragma once

#include "core/live/diff.h"
#include "core/live/router.h"
#include "core/program/loader.h"

namespace core {

// Converts what the diff adds into protobuf messages. Runs the loader if the diff adds an inbound or outbound
// or changes the routing. On failure, logs the error and returns nullopt.
std::optional<BuiltPieces> BuildHotDiff(Loader& loader, Router& router, const HotDiff& diff);

// Removes inbounds, changes outbounds, adds the new rules, removes users and then the old rules, and adds
// inbounds and users. So nobody's traffic ever takes a way that neither configuration gives it. Calls
// `routed` when the new balancers are there, but no traffic uses them yet. At the first failure, logs it and
// returns false; earlier steps are not rolled back.
bool ApplyHotDiff(CoreApi& api, Router& router, const HotDiff& diff, const BuiltPieces& built,
                  const std::function<void()>& routed);

// Adds the user, replacing one that has the same email.
Result<void> AddUserReconciling(CoreApi& api, const UserOp& user);

// Adds the inbound, replacing one that has the same tag.
Result<void> AddInboundReconciling(CoreApi& api, const Built& inbound, const std::string& tag);

// Adds the outbound, replacing one that has the same tag.
Result<void> AddOutboundReconciling(CoreApi& api, const Built& outbound, const std::string& tag);

}  // namespace core
