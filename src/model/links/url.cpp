#include "model/links/url.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"

namespace {

constexpr std::ptrdiff_t mostParameters = 10'000;
constexpr std::string_view realityVolatileKeys[] = {"sid", "sni", "spx"};

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isHexDigit(char c) { return std::isxdigit(static_cast<unsigned char>(c)); }
bool isControl(char c) { return static_cast<unsigned char>(c) < ' ' || c == 0x7F; }

Result<std::string> decodeStrictly(std::string_view text) {
  for (std::size_t i = text.find('%'); i != text.npos; i = text.find('%', i + 1))
    if (i + 2 >= text.size() || !isHexDigit(text[i + 1]) || !isHexDigit(text[i + 2]))
      return Fail("invalid URL escape {}", Quoted(text.substr(i, 3)));
  return UrlDecode(text);
}

// Bytes above ASCII are those of international names.
bool isHostCharacter(char c) {
  const auto byte = static_cast<unsigned char>(c);
  return byte >= 0x80 || std::isalnum(byte) || std::string_view("-._~!$&'()*+,;=:").contains(c);
}

Result<void> readHostAndPort(std::string_view text, LinkUrl& url) {
  const bool bracketed = text.starts_with('[');
  const std::size_t end = bracketed ? text.find(']') : std::min(text.rfind(':'), text.size());
  if (end == text.npos) return Fail("missing ']' in host");
  const std::string_view port = text.substr(end + bracketed);
  if (!port.empty() && (port[0] != ':' || !std::ranges::all_of(port.substr(1), isDigit)))
    return Fail("invalid port {} after host", Quoted(port));
  url.Port = port.substr(!port.empty());
  url.Host = TRY(decodeStrictly(text.substr(bracketed, end - bracketed)));

  // A "%" introduces the zone of an IPv6 address.
  const auto isAllowed = [&](char c) { return isHostCharacter(c) || (bracketed && c == '%'); };
  if (!std::ranges::all_of(url.Host, isAllowed))
    return Fail("invalid character in host {}", Quoted(url.Host));
  return {};
}

// Some panels escape the remark twice, and others write a space as "+".
std::string decodeHash(std::string fragment) { return DecodeQueryComponent(fragment).value_or(fragment); }

}  // namespace

std::optional<std::string> DecodeQueryComponent(std::string_view text) {
  std::string spaced(text);
  std::ranges::replace(spaced, '+', ' ');
  auto decoded = decodeStrictly(spaced);
  if (!decoded) return std::nullopt;
  return *std::move(decoded);
}

std::optional<std::int64_t> ParseSignedInteger(std::string_view text) {
  if (text.size() > 1 && text[0] == '+' && isDigit(text[1])) text.remove_prefix(1);
  return ParseInteger(text);
}

LinkQuery::LinkQuery(std::string_view text) {
  if (std::ranges::count(text, '&') >= mostParameters) return;
  while (!text.empty()) {
    std::string_view parameter = text;
    text = CutOff(parameter, '&');
    if (parameter.empty() || parameter.contains(';')) continue;
    auto value = DecodeQueryComponent(CutOff(parameter, '='));
    auto key = DecodeQueryComponent(parameter);
    if (key && value) values_[*std::move(key)].push_back(*std::move(value));
  }
}

std::string_view LinkQuery::Get(std::string_view key, std::string_view fallback) const {
  const auto found = values_.find(key);
  if (found == values_.end() || found->second.front().empty()) return fallback;
  return found->second.front();
}

std::string_view LinkQuery::GetAny(std::initializer_list<std::string_view> keys) const {
  for (const std::string_view key : keys)
    if (const std::string_view value = Get(key); !value.empty()) return value;
  return {};
}

void LinkQuery::Set(std::string key, std::string_view value) {
  values_[std::move(key)] = {std::string(value)};
}

std::string LinkQuery::Canonical() const {
  const bool reality = Get("security") == "reality";
  std::vector<std::string> parameters;
  for (const auto& [key, values] : values_) {
    if (reality && std::ranges::count(realityVolatileKeys, key)) continue;
    for (const std::string& value : values) parameters.push_back(key + '=' + value);
  }
  return Join(parameters, "&");
}

Result<LinkUrl> LinkUrl::Parse(std::string_view link) {
  LinkUrl url;
  url.Remark = decodeHash(TRY(decodeStrictly(CutOff(link, '#'))));
  if (std::ranges::any_of(link, isControl)) return Fail("invalid control character in URL");
  url.Query = LinkQuery(CutOff(link, '?'));

  const std::size_t schemeEnd = link.find("://");
  if (schemeEnd == link.npos) return Fail("missing scheme in URL");
  std::string_view authority = link.substr(schemeEnd + 3);
  TRY(decodeStrictly(CutOff(authority, '/')));
  if (const std::size_t at = authority.rfind('@'); at != authority.npos) {
    url.User = TRY(decodeStrictly(authority.substr(0, at)));
    authority.remove_prefix(at + 1);
  }
  TRY(readHostAndPort(authority, url));
  return url;
}

std::int64_t LinkUrl::PortOr(std::int64_t fallback) const {
  const std::int64_t port = ParseInteger(Port).value_or(0);
  return port > 0 ? port : fallback;
}

std::string_view CutOff(std::string_view& text, char separator) {
  const std::size_t at = text.find(separator);
  if (at == text.npos) return {};
  return std::exchange(text, text.substr(0, at)).substr(at + 1);
}
