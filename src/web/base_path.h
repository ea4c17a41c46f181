// The path below which a site stands. It begins and ends with "/".
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace web {

// As addresses and cookies must spell it: "/café?/" is "/caf%C3%A9%3F/". What is escaped already stays.
std::string EscapeBasePath(std::string_view basePath);

// What follows the base path, however the caller escaped that; nothing for a path outside of it.
std::optional<std::string_view> PathBelow(std::string_view basePath, std::string_view path);

}  // namespace web
