/*
 * Walks through UTF-8 text character by character. CharacterSize is the one place that decides
 * what is valid; TakeCharacter builds on it and steps over an invalid byte as if it were a
 * character, so the loops always advance. The case mappings decode a character, look it up in the
 * table of capitals and encode the result, while invalid bytes are copied.
 */
#include "base/text/unicode.h"

namespace {

// A run of capitals at equal intervals: with a `step` of 2, only every other code point from
// `first` to `last` belongs to it.
struct Capitals {
  char32_t first;
  char32_t last;
  char32_t step;
  std::int32_t distance;  // to the small letter
};

constexpr Capitals capitals[] = {
#include "base/text/lower_case_table.inc"
};

char32_t lowerCharacter(char32_t c) {
  // Finds the first run that doesn't end before `c`, so the table must be sorted and its runs must
  // not overlap. `c` may still lie in the gap before that run or between its steps.
  const auto* run = std::ranges::lower_bound(capitals, c, {}, &Capitals::last);
  if (run == std::end(capitals) || c < run->first || (c - run->first) % run->step) return c;
  return c + static_cast<char32_t>(run->distance);
}

// Several capitals may have the same small letter; the first is the usual one.
char32_t upper(char32_t c) {
  // The table is ordered by capitals, not by small letters, so a binary search is impossible here.
  for (const Capitals& run : capitals)
    if (const char32_t capital = c - static_cast<char32_t>(run.distance);
        capital >= run.first && capital <= run.last && (capital - run.first) % run.step == 0)
      return capital;
  return c;
}

void appendCharacter(std::string& text, char32_t c) {
  const auto put = [&](char32_t byte) { text += static_cast<char>(byte); };
  if (c < 0x80) return put(c);
  if (c < 0x800) {
    // U+00C4, for example, becomes 0xC0 | 3 and, in the last line, 0x80 | 4: the bytes C3 84.
    put(0xC0 | c >> 6);
  } else {
    if (c < 0x10000) put(0xE0 | c >> 12);
    else put(0xF0 | c >> 18), put(0x80 | (c >> 12 & 0x3F));
    put(0x80 | (c >> 6 & 0x3F));
  }
  put(0x80 | (c & 0x3F));
}

std::string mapped(std::string_view text, char32_t (*map)(char32_t)) {
  std::string result;
  result.reserve(text.size());
  while (!text.empty()) {
    const std::size_t size = CharacterSize(text);
    if (size) appendCharacter(result, map(CodePointOf(text.substr(0, size))));
    else result += text[0];
    text.remove_prefix(std::max<std::size_t>(size, 1));
  }
  return result;
}

}  // namespace

std::size_t CharacterSize(std::string_view text) {
  // Past the end this gives 0, which is no continuation byte, so a character that is cut off
  // counts as invalid.
  const auto byte = [&](std::size_t i) { return i < text.size() ? static_cast<unsigned char>(text[i]) : 0; };
  const auto follows = [&](std::size_t i) { return (byte(i) & 0xC0) == 0x80; };
  const unsigned lead = byte(0);
  if (lead < 0x80) return text.empty() ? 0 : 1;
  if (lead >= 0xC2 && lead < 0xE0) return follows(1) ? 2 : 0;
  if (lead >= 0xE0 && lead < 0xF0) {
    // After 0xE0 a smaller second byte would encode what fits into two bytes; after 0xED a larger
    // one would encode a surrogate.
    const bool shortest = lead != 0xE0 || byte(1) >= 0xA0;
    const bool surrogate = lead == 0xED && byte(1) >= 0xA0;
    return follows(1) && follows(2) && shortest && !surrogate ? 3 : 0;
  }
  if (lead >= 0xF0 && lead < 0xF5) {
    // Rules out what fits into three bytes, and code points above U+10FFFF.
    const bool inRange = (lead != 0xF0 || byte(1) >= 0x90) && (lead != 0xF4 || byte(1) < 0x90);
    return follows(1) && follows(2) && follows(3) && inRange ? 4 : 0;
  }
  return 0;
}

std::string_view TakeCharacter(std::string_view& text) {
  const std::string_view character = text.substr(0, std::max<std::size_t>(CharacterSize(text), 1));
  text.remove_prefix(character.size());
  return character;
}

std::string_view FirstCharacters(std::string_view text, std::size_t size) {
  std::string_view rest = text;
  // `before` must be computed before TakeCharacter shortens `rest`. For "aä" and a size of 2, the
  // second character would end at 3, so "a" is returned.
  while (!rest.empty())
    if (const std::size_t before = text.size() - rest.size(); before + TakeCharacter(rest).size() > size)
      return text.substr(0, before);
  return text;
}

char32_t CodePointOf(std::string_view character) {
  if (character.size() == 1) return static_cast<unsigned char>(character[0]);
  // The mask drops the length bits of the first byte: 0x1F for two bytes, 0x0F for three, 0x07 for
  // four.
  char32_t c = static_cast<unsigned char>(character[0]) & (0x7F >> character.size());
  for (const char byte : character.substr(1)) c = c << 6 | (static_cast<unsigned char>(byte) & 0x3F);
  return c;
}

std::int64_t CountCharacters(std::string_view text) {
  // Counts the bytes that aren't continuation bytes, without checking validity.
  return std::ranges::count_if(text, [](unsigned char byte) { return (byte & 0xC0) != 0x80; });
}

std::size_t CountUnits(std::string_view text) {
  std::size_t units = 0;
  while (!text.empty()) units += TakeCharacter(text).size() == 4 ? 2 : 1;
  return units;
}

std::string CutText(std::string_view text, std::size_t limit) {
  std::string cut;
  while (!text.empty()) {
    const std::string_view character = TakeCharacter(text);
    const std::size_t units = character.size() == 4 ? 2 : 1;
    // Stops before a pair that doesn't fit, which also keeps the unsigned `limit` from wrapping.
    if (units > limit) break;
    limit -= units;
    cut += character;
  }
  return cut;
}

std::string LowerUnicode(std::string_view text) { return mapped(text, lowerCharacter); }
std::string UpperUnicode(std::string_view text) { return mapped(text, upper); }
