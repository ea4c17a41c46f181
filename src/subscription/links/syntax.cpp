#include "subscription/links/syntax.h"

#include "base/encoding/encoding.h"

namespace subscription {
namespace {

constexpr std::string_view descriptionMarker = "?serverDescription=";

// The decoder skips line breaks, which must not get into a link.
bool isDescription(std::string_view text) {
  return !text.empty() && text.find_first_of("\r\n") == text.npos && Base64Decode(text);
}

}  // namespace

void SetIfGiven(LinkParams& params, std::string_view name, std::string_view value) {
  if (!value.empty()) params[name] = value;
}

std::string PathEscape(std::string_view text) {
  std::string escaped;
  for (const char& c : text) {
    if (std::string_view("$&+:=@").contains(c)) escaped += c;
    else escaped += UrlEncode({&c, 1});
  }
  return escaped;
}

std::string WithServerDescription(std::string remark, std::string_view description) {
  if (!description.empty()) remark.append(descriptionMarker).append(Base64Encode(description));
  return remark;
}

std::string EscapeLinkFragment(std::string_view remark, std::string (*escape)(std::string_view)) {
  const std::size_t marker = remark.find(descriptionMarker);
  if (marker == remark.npos || !isDescription(remark.substr(marker + descriptionMarker.size())))
    return escape(remark);
  return escape(remark.substr(0, marker)).append(remark.substr(marker));
}

std::string AppendQueryAndFragment(std::string link, const LinkParams& params, std::string_view remark) {
  char separator = link.contains('?') ? '&' : '?';
  for (const auto& [name, value] : params) {
    link += std::exchange(separator, '&');
    link.append(name).append("=").append(UrlEncode(value));
  }
  if (!remark.empty()) link.append("#").append(EscapeLinkFragment(remark, UrlEncode));
  return link;
}

}  // namespace subscription
