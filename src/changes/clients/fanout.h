// Runs a step for each of several inbounds, in parallel. Every step runs, even if others fail.
#pragma once

#include <functional>

#include "changes/clients/inbound_ids.h"
#include "changes/hooks.h"

namespace changes {

using InboundStep = std::function<Result<void>(std::int64_t inboundId)>;

inline constexpr int UsualInboundsAtOnce = 4;

// Returns one result for each inbound, in the same order. If a step throws an exception, its result is an
// error like "inbound 7: panic: ...".
std::vector<Result<void>> OnInbounds(const InboundIds& inboundIds, const InboundStep& step,
                                     int atOnce = UsualInboundsAtOnce);

// Like OnInbounds, but returns one result, whose error has a line for each failed inbound: "inbound 7: ...".
// The error is PartlyDone if any step succeeded or threw.
Result<void> OnAllInbounds(const InboundIds& inboundIds, const InboundStep& step,
                           int atOnce = UsualInboundsAtOnce);

// Turns an error of this kind into success, for example when an inbound has been deleted meanwhile.
inline Result<void> Forgiving(const ErrorKind& kind, const Result<void>& done) {
  return !done && done.error().Is(kind) ? Result<void>() : done;
}

}  // namespace changes
