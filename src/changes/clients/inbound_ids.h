// Short lists of inbound ids: set operations, which preserve the order and take quadratic time, and steps
// that run for each.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <vector>

#include "base/result.h"

namespace changes {

using InboundIds = std::vector<std::int64_t>;

inline bool IsAmong(std::int64_t id, const InboundIds& ids) {
  return std::ranges::find(ids, id) != ids.end();
}

// Returns the ids that are also in `others`.
inline InboundIds Among(InboundIds ids, const InboundIds& others) {
  std::erase_if(ids, [&](std::int64_t id) { return !IsAmong(id, others); });
  return ids;
}

// Returns the ids that are not in `others`.
inline InboundIds Without(InboundIds ids, const InboundIds& others) {
  std::erase_if(ids, [&](std::int64_t id) { return IsAmong(id, others); });
  return ids;
}

// Returns the ids without duplicates.
inline InboundIds EachOnce(const InboundIds& ids) {
  InboundIds once;
  for (const std::int64_t id : ids)
    if (!IsAmong(id, once)) once.push_back(id);
  return once;
}

using InboundStep = std::function<Result<void>(std::int64_t inboundId)>;

inline constexpr int UsualInboundsAtOnce = 4;

// Runs the step for each inbound, in parallel, even if others fail. Returns one result for each, in the same
// order. If a step throws an exception, its result is an
// error like "inbound 7: panic: ...".
std::vector<Result<void>> OnInbounds(const InboundIds& inboundIds, const InboundStep& step,
                                     int atOnce = UsualInboundsAtOnce);

}  // namespace changes
