// The keep-alive interval of a tunnel client: whole seconds, or a range "min-max" (AmneziaWG only).
#pragma once

#include "base/json/fields.h"

struct KeepAliveValue {
  std::string Text;  // "" when nothing is set

  // Returns 0 for a range, and when nothing is set.
  std::int64_t Seconds() const;

  // Like Seconds, but returns the lower bound of a range.
  std::int64_t MinSeconds() const;

  bool operator==(const KeepAliveValue&) const = default;
};

enum class KeepAliveRanges { Refused, Allowed };

// Accepts a number from 0 to 65535 without sign or leading zeros, or, if allowed, an ordered range of two
// such numbers. An empty value fails.
Result<void> Validate(const KeepAliveValue& value, KeepAliveRanges ranges);

// Parses a JSON integer, string or null. A string is validated, with ranges allowed; an integer may have any
// value.
Result<KeepAliveValue> KeepAliveFromJson(std::string_view json);

// Serializes seconds as a JSON number, a range as a string and an empty value as 0. Fails for anything else.
Result<std::string> KeepAliveToJson(const KeepAliveValue& value);
