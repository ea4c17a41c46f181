// The base path: the URL prefix of all routes of a site. It begins and ends with "/".
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace web {

// Percent-encodes the base path for use in URLs and cookies: "/café?/" becomes "/caf%C3%A9%3F/". Existing
// escapes are kept.
std::string EscapeBasePath(std::string_view basePath);

// Returns the part of `path` after the base path, however the client escaped the base path. Returns nullopt
// for a path outside of it.
std::optional<std::string_view> PathBelow(std::string_view basePath, std::string_view path);

}  // namespace web
