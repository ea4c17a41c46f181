// JSON in one form for comparing: members sorted, no white space, numbers as they were written, so that 1 and
// 1.0 differ and no digit is lost.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace core {

// Reads the first value of the text. Absent for what is no JSON; "" for null and for nothing.
std::optional<std::string> CanonicalJson(std::string_view text);

// Whether both mean the same. What can't be read equals only itself.
bool EqualNormalized(std::string_view a, std::string_view b);

}  // namespace core
