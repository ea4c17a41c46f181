// One step for each of several inbounds. All of them run, whatever becomes of the others.
#pragma once

#include <functional>

#include "changes/clients/inbound_ids.h"
#include "changes/hooks.h"

namespace changes {

using InboundStep = std::function<Result<void>(std::int64_t inboundId)>;

inline constexpr int UsualInboundsAtOnce = 4;

// Answer i belongs to inbound i. An exception of a step is its error: "inbound 7: panic: ...".
std::vector<Result<void>> OnInbounds(const InboundIds& inboundIds, const InboundStep& step,
                                     int atOnce = UsualInboundsAtOnce);

// The same with one answer. Its error has a line for each inbound that failed: "inbound 7: ...".
Result<void> OnAllInbounds(const InboundIds& inboundIds, const InboundStep& step,
                           int atOnce = UsualInboundsAtOnce);

// For a step that has nothing to do when it meets this failure, such as an inbound that is gone.
inline Result<void> Forgiving(const ErrorKind& kind, const Result<void>& done) {
  return !done && done.error().Is(kind) ? Result<void>() : done;
}

}  // namespace changes
