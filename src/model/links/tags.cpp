#include "model/links/tags.h"

#include "base/text/pattern.h"
#include "base/text/unicode.h"

namespace {

// "my-node-2" for "My Node (2)"; may be empty.
std::string slugOf(std::string_view remark) {
  static const Pattern letterOrNumber = Pattern::Compile(R"([\p{L}\p{N}])").value();
  const std::string lower = LowerUnicode(remark);
  std::string slug;
  for (std::string_view rest = lower; !rest.empty();) {
    const std::string_view character = rest.substr(0, std::max<std::size_t>(CharacterSize(rest), 1));
    rest.remove_prefix(character.size());
    if (letterOrNumber.FoundIn(character)) slug += character;
    else if (!slug.empty() && !slug.ends_with('-')) slug += '-';
  }
  if (slug.ends_with('-')) slug.pop_back();
  return slug;
}

}  // namespace

std::string SuggestTag(std::string_view prefix, std::string_view remark, std::size_t index) {
  std::string slug = slugOf(remark);
  if (slug.empty()) slug = std::to_string(index);
  if (prefix.ends_with('-')) prefix.remove_suffix(1);
  return prefix.empty() ? slug : fmt::format("{}-{}", prefix, slug);
}
