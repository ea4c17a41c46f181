// The counters of one outbound.
#pragma once

#include "base/fields.h"
#include "base/time.h"

// Fields() marks Tag as unique. Total is stored as a column of its own, not computed from Up and
// Down here.
struct OutboundTraffics {
  std::int64_t Id = 0;
  std::string Tag;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  std::int64_t Total = 0;

  static constexpr const char* Table = "outbound_traffics";
  static std::span<const Field> Fields();
};
