/*
 * Reduces the accepted spellings to 32 hex digits and reads these in pairs. The prefix and braces
 * are recognized by the exact total length, so the two can't be combined.
 */
#include "base/uuid.h"

#include <charconv>

#include "base/text.h"

namespace {

constexpr std::string_view prefix = "urn:uuid:";
constexpr std::string_view pattern = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";

// Expects text as long as the pattern. A hyphen missing or out of place gives "", which the
// caller's length check refuses.
std::string withoutHyphens(std::string_view text) {
  std::string digits;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if ((text[i] == '-') != (pattern[i] == '-')) return "";
    if (text[i] != '-') digits += text[i];
  }
  return digits;
}

}  // namespace

std::optional<std::string> ParseUuid(std::string_view text) {
  if (text.size() == prefix.size() + pattern.size() &&
      EqualIgnoringCase(text.substr(0, prefix.size()), prefix))
    text.remove_prefix(prefix.size());
  if (text.size() == pattern.size() + 2 && text.starts_with('{') && text.ends_with('}'))
    text = text.substr(1, pattern.size());
  const std::string digits = text.size() == pattern.size() ? withoutHyphens(text) : std::string(text);
  if (digits.size() != 32) return std::nullopt;
  std::string bytes;
  for (auto digit = digits.data(); digit < digits.data() + digits.size(); digit += 2) {
    unsigned char byte = 0;
    // Parsing stops at the first character that is no hex digit, so "1g" would pass as 1 without
    // the comparison of the end.
    if (std::from_chars(digit, digit + 2, byte, 16).ptr != digit + 2) return std::nullopt;
    bytes += static_cast<char>(byte);
  }
  return bytes;
}
