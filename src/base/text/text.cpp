/*
 * Trims, splits, joins, escapes and formats texts byte by byte, and knows characters beyond ASCII
 * only as fixed byte sequences at the ends of a text. CommaList and AsMeant build on Trim. LinesOf
 * and WordsOf share a splitter that drops empty parts and returns views, which are valid only as
 * long as the text they were given; Split keeps empty parts and copies. OneLine and Quoted share
 * one escaper and differ in the characters they name to it.
 */
#include "base/text/text.h"

#include <algorithm>

#include <fmt/format.h>

namespace {

constexpr std::string_view blanks = " \t\r\n\v\f";

// U+0085, U+00A0, U+1680, U+2000 to U+200A, U+2028, U+2029, U+202F, U+205F and U+3000
constexpr std::string_view wideBlanks[] = {"\xC2\x85",     "\xC2\xA0",     "\xE1\x9A\x80", "\xE2\x80\x80",
                                           "\xE2\x80\x81", "\xE2\x80\x82", "\xE2\x80\x83", "\xE2\x80\x84",
                                           "\xE2\x80\x85", "\xE2\x80\x86", "\xE2\x80\x87", "\xE2\x80\x88",
                                           "\xE2\x80\x89", "\xE2\x80\x8A", "\xE2\x80\xA8", "\xE2\x80\xA9",
                                           "\xE2\x80\xAF", "\xE2\x81\x9F", "\xE3\x80\x80"};

char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c; }

// How many bytes the white space at one end of a text takes; `isThere` looks at that end.
std::size_t blankSize(char outermost, const auto& isThere) {
  // In UTF-8, all bytes of a character beyond ASCII are at least 0x80, so the outermost byte tells
  // at either end which list applies. The bool becomes a size of 1 or 0, and 0 ends the loops in
  // Trim.
  if (static_cast<unsigned char>(outermost) < 0x80) return blanks.contains(outermost);
  const auto* found = std::ranges::find_if(wideBlanks, isThere);
  return found == std::end(wideBlanks) ? 0 : found->size();
}

std::vector<std::string_view> partsBetween(std::string_view text, std::string_view separators) {
  std::vector<std::string_view> parts;
  for (std::size_t begin = text.find_first_not_of(separators); begin != text.npos;) {
    const std::size_t end = text.find_first_of(separators, begin);
    // For the last part `end` is npos: substr then takes the rest, and the search from npos finds
    // nothing, which ends the loop.
    parts.push_back(text.substr(begin, end - begin));
    begin = text.find_first_not_of(separators, end);
  }
  return parts;
}

// Writes each character of `named` as a backslash and its letter, and other control characters by number.
std::string escape(std::string_view text, std::string_view named, std::string_view letters) {
  std::string result;
  // Bytes from 0x80 on may be negative as char. The cast below keeps them from passing for control
  // characters, so UTF-8 text stays readable.
  for (const char c : text) {
    const std::size_t at = named.find(c);
    // `named` and `letters` must have the same length and order: a tab, at 5 in `named`, becomes a
    // backslash and the t at 5 in `letters`.
    if (at != named.npos) (result += '\\') += letters[at];
    else if (static_cast<unsigned char>(c) < ' ' || c == 0x7F) result += fmt::format("\\x{:02x}", c);
    else result += c;
  }
  return result;
}

}  // namespace

std::string Trim(std::string_view text) {
  const auto isFirst = [&](std::string_view blank) { return text.starts_with(blank); };
  const auto isLast = [&](std::string_view blank) { return text.ends_with(blank); };
  // The test for emptiness has to come first, as front() needs a character. Each round removes one
  // blank, so ASCII and wide ones may be mixed.
  for (std::size_t size; !text.empty() && (size = blankSize(text.front(), isFirst));)
    text.remove_prefix(size);
  for (std::size_t size; !text.empty() && (size = blankSize(text.back(), isLast));) text.remove_suffix(size);
  return std::string(text);
}

bool EqualIgnoringCase(std::string_view a, std::string_view b) {
  // Folds both sides while comparing, without copies; texts of different lengths are never equal.
  return std::ranges::equal(a, b, {}, lower, lower);
}

std::string LowerAscii(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), lower);
  return result;
}

std::vector<std::string> Split(std::string_view text, char separator) {
  std::vector<std::string> parts;
  // The loop also runs with `start` at the size, which yields the empty part after a final
  // separator: for "a," `start` goes 0, 2, 3 and the parts are "a" and "".
  for (std::size_t start = 0; start <= text.size();) {
    const std::size_t end = std::min(text.find(separator, start), text.size());
    parts.emplace_back(text.substr(start, end - start));
    start = end + 1;
  }
  return parts;
}

std::vector<std::string_view> LinesOf(std::string_view text) { return partsBetween(text, "\n"); }
std::vector<std::string_view> WordsOf(std::string_view text) { return partsBetween(text, blanks); }

std::vector<std::string> CommaList(std::string_view text) {
  std::vector<std::string> items;
  // Items are trimmed before the test for emptiness, so "a, ,b" gives "a" and "b".
  for (const std::string& part : Split(text, ','))
    if (std::string item = Trim(part); !item.empty()) items.push_back(std::move(item));
  return items;
}

std::string Join(const std::vector<std::string>& parts, std::string_view separator) {
  std::string result;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    if (i) result += separator;
    result += parts[i];
  }
  return result;
}

std::string OneLine(std::string_view text) { return escape(text, "\a\b\f\n\r\t\v", "abfnrtv"); }

std::string Quoted(std::string_view text) {
  // The backslash is escaped too, so that a typed backslash followed by n differs from an escaped
  // line break.
  return '"' + escape(text, "\a\b\f\n\r\t\v\"\\", "abfnrtv\"\\") + '"';
}

std::string FormatTraffic(std::int64_t bytes) {
  constexpr const char* units[] = {"B", "KB", "MB", "GB", "TB", "PB"};
  auto amount = static_cast<double>(bytes);
  std::size_t unit = 0;
  // 1536 is divided once, to 1.5 with `unit` at 1, and gives "1.50KB". The second condition keeps
  // `unit` inside the array, so the largest amounts stay in PB.
  for (; amount >= 1024 && unit + 1 < std::size(units); ++unit) amount /= 1024;
  return fmt::format("{:.2f}{}", amount, units[unit]);
}

namespace {

// U+061C, U+200B, U+200E, U+200F, U+202A to U+202E, U+2060, U+2066 to U+2069 and U+FEFF
constexpr std::string_view marks[] = {"\xD8\x9C",     "\xE2\x80\x8B", "\xE2\x80\x8E", "\xE2\x80\x8F",
                                      "\xE2\x80\xAA", "\xE2\x80\xAB", "\xE2\x80\xAC", "\xE2\x80\xAD",
                                      "\xE2\x80\xAE", "\xE2\x81\xA0", "\xE2\x81\xA6", "\xE2\x81\xA7",
                                      "\xE2\x81\xA8", "\xE2\x81\xA9", "\xEF\xBB\xBF"};

std::string_view withoutMarks(std::string_view text) {
  const auto isFirst = [&](std::string_view mark) { return text.starts_with(mark); };
  const auto isLast = [&](std::string_view mark) { return text.ends_with(mark); };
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
  // If a mark and then a blank precede "x", the first Trim changes nothing. Round one removes the
  // mark and then the blank; round two finds the size unchanged and stops.
  for (int layer = 0; layer < mostLayers; ++layer) {
    std::string inner = Trim(withoutMarks(meant));
    if (inner.size() == meant.size()) break;
    meant = std::move(inner);
  }
  // A text of several lines is returned from the argument, not from `meant`, which has already
  // lost its first indentation.
  return meant.contains('\n') ? std::string(text) : meant;
}
