/*
 * Fills an HTML page by plain text replacement, without parsing it, and escapes text for the
 * scripts in it.
 */
#include "web/shell.h"

#include "base/encoding/encoding.h"

namespace web {
namespace {

// Goes on after the inserted text, so it ends even if `to` contains `from`. `from` must not be
// empty.
void replaceAll(std::string& text, std::string_view from, const std::string& to) {
  for (auto at = text.find(from); at != text.npos; at = text.find(from, at + to.size()))
    text.replace(at, from.size(), to);
}

}  // namespace

std::string FillShell(std::string_view shell, std::string_view basePath, std::string_view tags) {
  std::string page(shell);
  // The base path must end with a slash: "/panel/" turns src="/assets/a.js" into
  // src="/panel/assets/a.js".
  const std::string assets = EscapeHtml(basePath) + "assets/";
  if (basePath != "/")
    for (const std::string attribute : {"src=\"", "href=\""})
      replaceAll(page, attribute + "/assets/", attribute + assets);
  if (const auto end = page.find("</head>"); end != page.npos) page.insert(end, tags);
  return page;
}

std::string EscapeJavaScript(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    if (c == '\\' || c == '"') (escaped += '\\') += c;
    else if (c == '\n') escaped += "\\n";
    else if (c == '\r') escaped += "\\r";
    else if (c == '<' || c == '>' || c == '&') escaped += fmt::format("\\u{:04x}", static_cast<int>(c));
    else escaped += c;
  }
  return escaped;
}

}  // namespace web
