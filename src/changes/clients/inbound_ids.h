// Set operations on short lists of inbound ids. They preserve the order and take quadratic time.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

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

}  // namespace changes
