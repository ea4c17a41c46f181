// Applies a HotDiff to the running core through its API.
#pragma once

#include "core/live/diff.h"
#include "core/live/router.h"
#include "core/program/loader.h"

namespace core {

// Converts what the diff adds into protobuf messages. Runs the loader if the diff adds an inbound or outbound
// or changes the routing. On failure, logs the error and returns nullopt.
std::optional<BuiltPieces> BuildHotDiff(Loader& loader, Router& router, const HotDiff& diff);

// The steps of ApplyHotDiff that the caller carries out or must know of.
struct HotDiffHooks {
  // Called when the new balancers are there, but no traffic uses them yet.
  std::function<void()> Routed;

  std::function<Result<void>(const std::string& tag)> RemoveInbound;
  std::function<Result<void>(const std::string& tag, const Built& inbound)> AddInbound;
};

// Removes inbounds, changes outbounds, adds the new rules, removes users and then the old rules, and adds
// inbounds and users. So nobody's traffic ever takes a way that neither configuration gives it. At the first
// failure, logs it and returns false; earlier steps are not rolled back.
bool ApplyHotDiff(CoreApi& api, Router& router, const HotDiff& diff, const BuiltPieces& built,
                  const HotDiffHooks& hooks);

// Removes the inbound. Succeeds if there is no such inbound.
Result<void> RemoveInboundIfThere(CoreApi& api, const std::string& tag);

// Adds the inbound, replacing one that has the same tag.
Result<void> AddInboundReconciling(CoreApi& api, const Built& inbound, const std::string& tag);

}  // namespace core
