#include "web/base_path.h"

#include <algorithm>

#include "base/encoding/encoding.h"

namespace web {

std::string EscapeBasePath(std::string_view basePath) {
  constexpr std::string_view special = "\"#;<>?^`{|}";
  std::string escaped;
  for (const char c : basePath) {
    const bool isPlain = c > ' ' && c <= '~' && !special.contains(c);
    escaped += isPlain ? std::string(1, c) : UrlEncode({&c, 1});
  }
  return escaped;
}

std::optional<std::string_view> PathBelow(std::string_view basePath, std::string_view path) {
  if (path.starts_with(basePath)) return path.substr(basePath.size());
  std::size_t end = 0;
  for (auto slashes = std::ranges::count(basePath, '/'); slashes > 0; --slashes) {
    const std::size_t slash = path.find('/', end);
    if (slash == path.npos) return {};
    end = slash + 1;
  }
  if (UrlDecode(path.substr(0, end)) != UrlDecode(basePath)) return {};
  return path.substr(end);
}

}  // namespace web
