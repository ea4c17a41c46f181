#include "subscription/serving/metadata.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "subscription/collect/remark.h"

namespace subscription {
namespace {

constexpr std::string_view placeholders[] = {"EMAIL", "ID", "SHORT_ID", "TELEGRAM_ID", "SUB_ID"};

std::string unescaped(std::string_view value) { return std::string(value); }

std::string render(const std::string& text, const Client& client, std::string (*escape)(std::string_view)) {
  if (!text.contains('{')) return text;
  std::string result;
  std::size_t at = 0;
  for (const RemarkToken& token : RemarkTokens(text)) {
    if (std::ranges::count(placeholders, token.Name) == 0) continue;
    result.append(text, at, token.Start - at);
    result += escape(RemarkVarValue(token.Name, {.Client = client, .Traffic = {}}));
    at = token.End;
  }
  return Trim(result.append(text, at));
}

}  // namespace

Metadata RenderSubPlaceholders(const Metadata& templates, const Client& client) {
  return {
      .Title = render(templates.Title, client, unescaped),
      .SupportUrl = render(templates.SupportUrl, client, UrlEncode),
      .ProfileUrl = render(templates.ProfileUrl, client, UrlEncode),
      .Announce = render(templates.Announce, client, unescaped),
  };
}

}  // namespace subscription
