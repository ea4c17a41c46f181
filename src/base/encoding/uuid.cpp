/*
 * Reads a UUID by taking off either the prefix or the braces, checking where the hyphens stand and
 * leaving the digits to HexDecode.
 */
#include "base/encoding/uuid.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"

namespace {

constexpr std::string_view prefix = "urn:uuid:";
constexpr std::string_view pattern = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";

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
  // withoutHyphens indexes `pattern` by the text's position, so the lengths must match. Its "" for
  // misplaced hyphens decodes to no bytes and fails the size check below, where only 32 digits
  // pass.
  const std::string digits = text.size() == pattern.size() ? withoutHyphens(text) : std::string(text);
  const auto bytes = HexDecode(digits);
  if (!bytes || bytes->size() != 16) return std::nullopt;
  return *bytes;
}
