#include "db/ignoring_case.h"

#include "base/text.h"
#include "base/unicode.h"

namespace db {
namespace {

bool isAscii(char c) { return static_cast<unsigned char>(c) < 0x80; }

std::string likePattern(std::string_view text) {
  std::string pattern;
  for (const char c : LowerAscii(text)) {
    if (c == '\\' || c == '%' || c == '_') pattern += '\\';
    pattern += c;
  }
  return pattern;
}

std::string quotedInGlob(char c) {
  return c == '*' || c == '?' || c == '[' ? fmt::format("[{}]", c) : std::string(1, c);
}

std::string quotedInRegex(char c) {
  const bool isWord = !isAscii(c) || (c >= '0' && c <= '9');
  return isWord ? std::string(1, c) : std::string{'\\', c};
}

// Writes each letter as the set of its capital and its small letter, which GLOB and regular expressions spell
// alike.
std::string lettersOf(std::string_view text, std::string (*quoted)(char)) {
  std::string pattern;
  while (!text.empty()) {
    const std::string_view character = text.substr(0, std::max<std::size_t>(CharacterSize(text), 1));
    text.remove_prefix(character.size());
    const std::string small = LowerUnicode(character), capital = UpperUnicode(small);
    if (small != capital) pattern.append("[").append(character).append(small).append(capital).append("]");
    else if (character.size() > 1) pattern += character;
    else pattern += quoted(character[0]);
  }
  return pattern;
}

}  // namespace

IgnoringCase::IgnoringCase(const Handle& handle, std::string_view text, Extent extent) {
  const auto part = [&](const std::string& pattern, const char* any) {
    return extent == Part ? any + pattern + any : pattern;
  };
  if (std::ranges::all_of(text, isAscii)) {  // LIKE is several times as fast
    Pattern = part(likePattern(text), "%");
    if (handle.IsPostgres()) opening_ = "LOWER((", closing_ = ") COLLATE \"C\")";
    closing_ += " LIKE ? ESCAPE '\\'";
  } else if (handle.IsPostgres()) {
    Pattern = lettersOf(text, quotedInRegex);
    if (extent == Whole) Pattern = "^" + Pattern + "$";
    closing_ = " ~ ?";
  } else {
    Pattern = part(lettersOf(text, quotedInGlob), "*");
    closing_ = " GLOB ?";
  }
}

}  // namespace db
