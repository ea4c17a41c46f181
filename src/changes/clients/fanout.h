// One step for each of several inbounds. All of them run, whatever becomes of the others.
#pragma once

#include <functional>

#include "base/result.h"
#include "changes/clients/inbound_ids.h"

namespace changes {

using InboundStep = std::function<Result<void>(std::int64_t inboundId)>;

inline constexpr int UsualInboundsAtOnce = 4;

// Answer i belongs to inbound i. An exception of a step is its error: "inbound 7: panic: ...".
std::vector<Result<void>> OnInbounds(const InboundIds& inboundIds, const InboundStep& step,
                                     int atOnce = UsualInboundsAtOnce);

// The same with one answer. Its error has a line for each inbound that failed: "inbound 7: ...".
Result<void> OnAllInbounds(const InboundIds& inboundIds, const InboundStep& step,
                           int atOnce = UsualInboundsAtOnce);

inline constexpr ErrorKind PartlyDone;  // a failure that left something changed

// For what follows on inbounds that have changed: its failure is PartlyDone.
template <class T>
Result<T> Partly(Result<T> done) {
  if (!done) done.error().Kinds.push_back(&PartlyDone);
  return done;
}

// For a step that has nothing to do when it meets this failure, such as an inbound that is gone.
inline Result<void> Forgiving(const ErrorKind& kind, const Result<void>& done) {
  return !done && done.error().Is(kind) ? Result<void>() : done;
}

}  // namespace changes
