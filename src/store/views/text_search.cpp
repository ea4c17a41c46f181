#include "store/views/text_search.h"

#include "base/text.h"
#include "base/unicode.h"

namespace store {
namespace {

bool isAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

std::string containing(std::string word) {
  for (std::size_t at = 0; (at = word.find_first_of("\\%_", at)) != word.npos; at += 2)
    word.insert(at, 1, '\\');
  return "%" + word + "%";
}

}  // namespace

std::vector<std::string> CaseVariants(const std::string& text) {
  const std::string lower = LowerUnicode(text);
  const std::size_t first = std::max<std::size_t>(CharacterSize(lower), 1);
  std::vector<std::string> variants;
  for (std::string& variant :
       std::vector{lower, text, UpperUnicode(text),
                   UpperUnicode(lower.substr(0, first)) + lower.substr(std::min(first, lower.size()))})
    if (std::ranges::find(variants, variant) == variants.end()) variants.push_back(std::move(variant));
  return variants;
}

std::string LikePattern(const std::string& text) { return containing(LowerUnicode(text)); }

Sql ContainsText(const db::Handle& handle, const std::vector<std::string>& columns, const std::string& text) {
  const auto variants = isAscii(text) ? std::vector<std::string>() : CaseVariants(text);
  Sql any;
  for (const std::string& column : columns) {
    if (!any.Text.empty()) any.Add(" OR ");
    any.Add(db::LikeIgnoringCase(handle, column), LikePattern(text));
    for (const std::string& variant : variants)
      any.Add(fmt::format(" OR {} LIKE ? ESCAPE '\\'", column), containing(variant));
  }
  return any;
}

}  // namespace store
