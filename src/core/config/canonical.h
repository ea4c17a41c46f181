// A canonical form of JSON for comparisons: keys sorted, no white space, and numbers as they were written, so
// that 1 and 1.0 differ and no digit is lost.
#pragma once

#include <optional>

#include "base/json/json.h"

namespace core {

// Returns the canonical form of the first value in the text, "" for null or an empty text, and nullopt for
// invalid JSON.
std::optional<std::string> CanonicalJson(std::string_view text);

// Merges all case variants of a key into the exact key, whose own value wins: the core ignores letter case in
// keys. Returns the value, or null.
json::value* UnifyKey(json::object& object, std::string_view key);

// Whether the texts have the same canonical form. Invalid JSON equals only an identical text.
bool EqualNormalized(std::string_view a, std::string_view b);

}  // namespace core
