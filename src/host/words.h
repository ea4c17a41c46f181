// Splits the output of programs and of the kernel. The returned views point into the text.
#pragma once

#include <string_view>
#include <vector>

namespace host {

// Splits at any of the separator characters and drops empty parts.
inline std::vector<std::string_view> PartsBetween(std::string_view text, std::string_view separators) {
  std::vector<std::string_view> parts;
  for (std::size_t begin = text.find_first_not_of(separators); begin != text.npos;) {
    const std::size_t end = text.find_first_of(separators, begin);
    parts.push_back(text.substr(begin, end - begin));
    begin = text.find_first_not_of(separators, end);
  }
  return parts;
}

inline std::vector<std::string_view> Lines(std::string_view text) { return PartsBetween(text, "\n"); }
inline std::vector<std::string_view> Words(std::string_view text) { return PartsBetween(text, " \t\r\n"); }

}  // namespace host
