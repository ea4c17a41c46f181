// How often a tunnel client says that it is still there: whole seconds, or a range "min-max" (AmneziaWG
// only).
#pragma once

#include "base/fields.h"

struct KeepAliveValue {
  std::string Text;  // "" when nothing is set

  std::int64_t Seconds() const;  // 0 for a range
  std::int64_t MinSeconds() const;  // the lower end of a range

  bool operator==(const KeepAliveValue&) const = default;
};

enum class KeepAliveRanges { Refused, Allowed };
Result<void> Validate(const KeepAliveValue& value, KeepAliveRanges ranges);

// A number or a text in JSON.
Result<KeepAliveValue> KeepAliveFromJson(std::string_view json);
Result<std::string> KeepAliveToJson(const KeepAliveValue& value);
