// The HTML shells of the front end, filled with the data that the server passes to the page.
#pragma once

#include <string>
#include <string_view>

namespace web {

// Rewrites the URLs of assets to start with the base path, which may be "./", and inserts `tags` at the end
// of <head>.
std::string FillShell(std::string_view shell, std::string_view basePath, std::string_view tags);

// Escapes text for a double-quoted string inside a script element.
std::string EscapeJavaScript(std::string_view text);

}  // namespace web
