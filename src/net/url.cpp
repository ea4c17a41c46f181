#include "net/url.h"

#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/address_guard.h"
#include "net/international_name.h"

namespace net {
namespace {

using namespace std::chrono_literals;

struct Url {
  std::string Scheme;
  bool HasUser = false;
  std::string Host;  // with its port
  std::string_view Path;
  std::string_view Query;  // with its '?'
  std::string_view Fragment;  // with its '#'
};

std::string_view cut(std::string_view& text, std::size_t position) {
  const std::string_view rest = text.substr(std::min(position, text.size()));
  text = text.substr(0, position);
  return rest;
}

// An empty port stands for that of the scheme.
bool isPort(std::string_view text) {
  return text.empty() || (!text.starts_with('-') && ParseInteger(text).value_or(65536) < 65536);
}

// Percent-encodes characters that are not allowed in a URL; a '%' stays, so that nothing is escaped twice.
std::string escape(std::string_view text, std::string_view kept) {
  std::string escaped;
  for (const char c : text) {
    if (std::isalnum(static_cast<unsigned char>(c)) || kept.find(c) != kept.npos) escaped += c;
    else escaped += fmt::format("%{:02X}", static_cast<unsigned char>(c));
  }
  return escaped;
}

Result<void> checkEscapes(std::string_view text) {
  for (std::size_t i = text.find('%'); i != text.npos; i = text.find('%', i + 1))
    if (i + 2 >= text.size() || !std::isxdigit(static_cast<unsigned char>(text[i + 1])) ||
        !std::isxdigit(static_cast<unsigned char>(text[i + 2])))
      return Fail("invalid URL escape \"{}\"", text.substr(i, 3));
  return {};
}

Result<void> checkHost(std::string_view host) {
  constexpr std::string_view allowed = "-._~";  // the HTTP client refuses what else a URL's host may hold
  std::string_view port;
  if (host.starts_with('[')) {
    const std::size_t end = host.find(']');
    if (end == host.npos) return Fail("missing ']' in host");
    port = host.substr(end + 1);
    TRY(Address::Parse(host.substr(1, end - 1)));
    host = {};
  } else {
    port = cut(host, host.rfind(':'));
  }
  if (!port.empty() && (port[0] != ':' || !isPort(port.substr(1))))
    return Fail("invalid port \"{}\" after host", port);
  for (const char c : host)
    if (!std::isalnum(static_cast<unsigned char>(c)) && static_cast<unsigned char>(c) < 0x80 &&
        allowed.find(c) == allowed.npos)
      return Fail("invalid character \"{}\" in host name", c);
  return {};
}

Result<Url> parse(std::string_view text) {
  for (const char c : text)
    if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) return Fail("invalid control character in URL");
  Url url;
  url.Fragment = cut(text, text.find('#'));
  const std::size_t colon = text.find_first_of(":/?");
  if (colon != text.npos && colon > 0 && text[colon] == ':') {
    url.Scheme = LowerAscii(text.substr(0, colon));
    text.remove_prefix(colon + 1);
  }
  url.Query = cut(text, text.find('?'));
  if (text.starts_with("//")) {
    text.remove_prefix(2);
    url.Path = cut(text, text.find('/'));
    url.HasUser = text.contains('@');
    url.Host = text.substr(text.rfind('@') + 1);
  }
  return url;
}

}  // namespace

Result<std::string> SanitizeHTTPURL(std::string_view text) {
  const std::string trimmed = Trim(text);
  if (trimmed.empty()) return "";
  const Url url = TRY(parse(trimmed));
  if (url.Scheme != "http" && url.Scheme != "https") return Fail("unsupported URL scheme \"{}\"", url.Scheme);
  if (url.Host.empty() || url.Host.starts_with(':')) return Fail("URL host is required");
  TRY(checkHost(url.Host));
  TRY(checkEscapes(url.Path));
  const std::string_view query = url.Query == "?" ? "" : url.Query;
  const std::string_view fragment = url.Fragment == "#" ? "" : url.Fragment;
  const std::size_t port = std::min(url.Host.rfind(':'), url.Host.size());
  const std::string host = AsciiName(url.Host.substr(0, port)) + url.Host.substr(port);
  return url.Scheme + "://" + host + escape(url.Path, "/-._~!$&'()*+,;=:@%[]") +
         escape(query, "?/-._~!$&'()*+,;=:@%[]{}|\\^`\"<>") + escape(fragment, "#?/-._~!$&'()*+,;=:@%");
}

Result<std::string> SanitizePublicHTTPURL(const Context& context, std::string_view text, bool allowPrivate) {
  const std::string url = TRY(SanitizeHTTPURL(text));
  if (url.empty() || allowPrivate) return url;
  const std::string host = HostWithoutPort(TRY(parse(url)).Host);
  TRY(RejectPrivateHost(context.WithTimeout(5s), std::string(WithoutBrackets(host))));
  return url;
}

Result<std::string> ParseRemoteRoutingURL(std::string_view setting) {
  const std::string text = Trim(setting);
  if (!EqualIgnoringCase(text.substr(0, 8), "https://") || text.find_first_of("\r\n") != text.npos) return "";
  const auto url = SanitizeHTTPURL(text.substr(0, text.find('#')));
  const auto parts = parse(text);
  if (!url || !parts) return Fail("must be an absolute HTTPS URL");
  if (parts->HasUser) return Fail("must not contain URL credentials");
  return url;
}

std::string HostWithoutPort(std::string_view host) {
  if (host.starts_with('[')) return std::string(host.substr(0, host.find(']') + 1));
  const std::size_t colon = host.find(':');
  if (colon == host.npos) return std::string(host);
  if (host.find(':', colon + 1) != host.npos) return fmt::format("[{}]", host);
  return std::string(host.substr(0, colon));
}

std::string OriginOf(std::string_view url) {
  const std::size_t mark = url.find("://");
  if (mark == url.npos || mark == 0) return "";
  const std::string_view origin = url.substr(0, url.find_first_of("/?#", mark + 3));
  return std::string(origin.size() > mark + 3 ? origin : "");
}

bool RunsScript(std::string_view url) {
  if (!url.contains(':')) return false;
  std::string scheme = LowerAscii(url.substr(0, url.find(':')));
  std::erase_if(scheme, [](unsigned char c) { return c <= ' '; });  // as browsers do
  return scheme == "javascript" || scheme == "data" || scheme == "vbscript";
}

bool IsCleanPath(std::string_view path) {
  return std::ranges::all_of(path, [](unsigned char c) { return c > 0x20 && c != 0x7f && c != '\\'; });
}

std::string NormalizeBasePath(std::string_view path) {
  std::string normalized = Trim(path);
  if (!normalized.starts_with('/')) normalized.insert(0, "/");
  if (!normalized.ends_with('/')) normalized += '/';
  return normalized;
}

}  // namespace net
