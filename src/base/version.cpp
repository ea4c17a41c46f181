/*
 * Compares versions number by number from the left, so 3.10.0 is above 3.9.1, unlike in a
 * comparison of text.
 */
#include "base/version.h"

#include <charconv>

#include "base/text.h"

namespace version {
namespace {

using Numbers = std::array<std::int64_t, 3>;

std::optional<Numbers> parse(std::string_view text) {
  const std::string trimmed = Trim(text);
  const auto parts = Split(trimmed.starts_with('v') ? trimmed.substr(1) : trimmed, '.');
  Numbers numbers{};
  // Also keeps the index below within the array.
  if (parts.size() != numbers.size()) return {};
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const char* end = parts[i].data() + parts[i].size();
    const auto read = std::from_chars(parts[i].data(), end, numbers[i]);
    // Refuses an empty part, an overflow and trailing text such as "1-rc". The sign needs its own
    // test, as from_chars accepts a minus.
    if (read.ec != std::errc() || read.ptr != end || numbers[i] < 0) return {};
  }
  return numbers;
}

}  // namespace

std::optional<int> Compare(std::string_view a, std::string_view b) {
  const auto first = parse(a);
  const auto second = parse(b);
  if (!first || !second) return {};
  // When the first isn't smaller, the second comparison becomes 1 or 0.
  return *first < *second ? -1 : *first > *second;
}

}  // namespace version
