// Runs a step for each of several inbounds, in parallel. Every step runs, even if others fail.
#pragma once

#include <functional>

#include "base/result.h"
#include "changes/clients/inbound_ids.h"

namespace changes {

using InboundStep = std::function<Result<void>(std::int64_t inboundId)>;

inline constexpr int UsualInboundsAtOnce = 4;

// Returns one result for each inbound, in the same order. If a step throws an exception, its result is an
// error like "inbound 7: panic: ...".
std::vector<Result<void>> OnInbounds(const InboundIds& inboundIds, const InboundStep& step,
                                     int atOnce = UsualInboundsAtOnce);

}  // namespace changes
