/*
 * Names the running build and orders releases by their three numbers, not as text, so that 3.10.0
 * is newer than 3.9.1.
 */
#include "base/process/version.h"

#include <array>

#include "base/text/text.h"

std::string GetPanelVersion() {
  constexpr std::string_view commit = BUILD_COMMIT;
  return commit.empty() ? RELEASE_VERSION : fmt::format("dev+{}", commit.substr(0, 8));
}

namespace version {
namespace {

using Numbers = std::array<std::int64_t, 3>;

std::optional<Numbers> parse(std::string_view text) {
  const std::string trimmed = Trim(text);
  const auto parts = Split(trimmed.starts_with('v') ? trimmed.substr(1) : trimmed, '.');
  Numbers numbers{};
  if (parts.size() != numbers.size()) return {};
  for (std::size_t i = 0; i < parts.size(); ++i) {
    // A part that isn't a number becomes -1, so that the next check refuses it together with
    // negative ones.
    numbers[i] = ParseInteger(parts[i]).value_or(-1);
    if (numbers[i] < 0) return {};
  }
  return numbers;
}

}  // namespace

std::optional<int> Compare(std::string_view a, std::string_view b) {
  const auto first = parse(a);
  const auto second = parse(b);
  if (!first || !second) return {};
  // Arrays compare from the first number on; the last comparison gives 1 or 0.
  return *first < *second ? -1 : *first > *second;
}

}  // namespace version
