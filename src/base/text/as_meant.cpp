/*
 * AsMeant takes white space and unseen marks off both ends of a text by turns, until a round
 * removes nothing or the rounds run out.
 */
#include "base/text/as_meant.h"

#include <algorithm>

#include "base/text/text.h"

namespace {

// U+061C, U+200B, U+200E, U+200F, U+202A to U+202E, U+2060, U+2066 to U+2069 and U+FEFF
constexpr std::string_view marks[] = {"\xD8\x9C",     "\xE2\x80\x8B", "\xE2\x80\x8E", "\xE2\x80\x8F",
                                      "\xE2\x80\xAA", "\xE2\x80\xAB", "\xE2\x80\xAC", "\xE2\x80\xAD",
                                      "\xE2\x80\xAE", "\xE2\x81\xA0", "\xE2\x81\xA6", "\xE2\x81\xA7",
                                      "\xE2\x81\xA8", "\xE2\x81\xA9", "\xEF\xBB\xBF"};

std::string_view withoutMarks(std::string_view text) {
  const auto isFirst = [&](std::string_view mark) { return text.starts_with(mark); };
  const auto isLast = [&](std::string_view mark) { return text.ends_with(mark); };
  // A whole run of marks goes in one round, so further rounds are needed only where marks and
  // white space alternate.
  for (const std::string_view* mark; (mark = std::ranges::find_if(marks, isFirst)) != std::end(marks);)
    text.remove_prefix(mark->size());
  for (const std::string_view* mark; (mark = std::ranges::find_if(marks, isLast)) != std::end(marks);)
    text.remove_suffix(mark->size());
  return text;
}

}  // namespace

std::string AsMeant(std::string_view text) {
  constexpr int mostLayers = 8;  // each copies the text, and anybody may send a long one
  std::string meant = Trim(text);
  for (int layer = 0; layer < mostLayers; ++layer) {
    std::string inner = Trim(withoutMarks(meant));
    // Both steps can only shorten the text, so an equal size means an equal text.
    if (inner.size() == meant.size()) break;
    meant = std::move(inner);
  }
  // The trimmed text is tested, so a break after a single line doesn't make it a text of several
  // lines.
  return meant.contains('\n') ? std::string(text) : meant;
}
