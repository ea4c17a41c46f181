/*
 * Copies a text character by character and stops before the first one that would no longer fit
 * whole.
 */
#include "runtime/node/presentable.h"

#include "base/text/unicode.h"

namespace runtime {

std::string Presentable(std::string_view text) {
  constexpr std::size_t longest = 2000;
  std::string kept;
  // A size of 0 still removes one byte, so the loop always ends.
  for (std::size_t size = 0; !text.empty(); text.remove_prefix(std::max<std::size_t>(size, 1))) {
    size = text[0] == '\0' ? 0 : CharacterSize(text);
    if (kept.size() + size > longest) break;
    kept += text.substr(0, size);
  }
  return kept;
}

}  // namespace runtime
