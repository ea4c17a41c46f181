// The HTML shells of the front end, filled with what the server tells the page.
#pragma once

#include <string>
#include <string_view>

namespace web {

// Moves the assets below the base path and puts the tags at the end of the head.
std::string FillShell(std::string_view shell, std::string_view basePath, std::string_view tags);

// For a double-quoted string inside a script element.
std::string EscapeJavaScript(std::string_view text);

}  // namespace web
