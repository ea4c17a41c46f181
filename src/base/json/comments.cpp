#include "base/json/comments.h"

#include <algorithm>

namespace {

std::size_t endOfString(std::string_view text, std::size_t start) {
  std::size_t end = start + 1;
  while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
  return std::min(end + 1, text.size());
}

// Returns `start` if no comment begins there.
std::size_t endOfComment(std::string_view text, std::size_t start) {
  const std::string_view rest = text.substr(start);
  if (rest.starts_with('#') || rest.starts_with("//")) return std::min(text.find('\n', start), text.size());
  if (!rest.starts_with("/*")) return start;
  const std::size_t end = text.find("*/", start + 2);
  return end == text.npos ? text.size() : end + 2;
}

}  // namespace

std::string WithoutComments(std::string_view text) {
  std::string bare(text);
  for (std::size_t i = 0; i < text.size();) {
    if (text[i] == '"') {
      i = endOfString(text, i);
      continue;
    }
    const std::size_t end = endOfComment(text, i);
    for (std::size_t at = i; at < end; ++at)
      if (text[at] != '\n') bare[at] = ' ';
    i = std::max(end, i + 1);
  }
  return bare;
}
