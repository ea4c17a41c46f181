/*
 * Turns a Shadowsocks link into an outbound. ParseShadowsocks cuts off the remark and the query,
 * then chooses the reader by whether an "@" is visible: if so, only the credentials may be
 * encoded, otherwise all the rest is. Both readers end in serverOf, which separates host, port,
 * method and password. The plugin is translated into transport parameters before the stream is
 * made from the query.
 */
#include <cassert>

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "model/links/forms.h"
#include "model/links/stream.h"

namespace {

struct Server {
  std::string Method;
  std::string Password;
  std::string Host;  // as written, so an IPv6 address has brackets
  std::int64_t Port = 0;
};

// Makes a Result of the optional, so that readLegacyForm can pass the failure on with TRY.
Result<std::string> base64DecodeFlexible(std::string_view text) {
  if (auto bytes = Base64DecodeAny(text)) return bytes;
  return Fail("base64 decode failed");
}

void splitMethodPass(std::string_view credentials, Server& server) {
  const bool hasMethod = credentials.contains(':');
  // CutOff returns what follows the first colon and leaves the method in `credentials`, so the
  // password has to be taken first. "aes-256-gcm:a:b" has the password "a:b". Without a colon,
  // everything is the password.
  server.Password = hasMethod ? CutOff(credentials, ':') : credentials;
  server.Method = hasMethod ? credentials : "2022-blake3-aes-128-gcm";
}

Result<Server> serverOf(std::string_view credentials, std::string_view address, std::string_view form) {
  // The last colon, as an IPv6 address has others: "[::1]:8388" gives the host "[::1]" and the
  // port 8388. Callers have to check that there is one.
  const std::size_t colon = address.rfind(':');
  assert(colon != address.npos);
  const std::string_view portText = address.substr(colon + 1);
  const auto port = ParseSignedInteger(portText);
  if (!port) return Fail("bad {} port {}: not an integer", form, Quoted(portText));
  Server server{.Host = std::string(address.substr(0, colon)), .Port = *port};
  splitMethodPass(credentials, server);
  return server;
}

Result<Server> readLegacyForm(std::string_view text) {
  const std::string decoded = TRY(base64DecodeFlexible(text));
  const std::size_t at = decoded.rfind('@');  // the password may contain one too
  if (at == decoded.npos) return Fail("bad legacy ss");
  const std::string address = decoded.substr(at + 1);
  if (!address.contains(':')) return Fail("bad legacy ss hp");
  return serverOf(decoded.substr(0, at), address, "legacy ss");
}

Result<Server> readCurrentForm(std::string_view text) {
  // There is an "@", or ParseShadowsocks would have chosen the legacy form. The last one counts,
  // so a password may contain others.
  const std::size_t at = text.rfind('@');
  // A slash may stand between the port and the query, and would make the port unreadable.
  std::string_view address = text.substr(at + 1);
  while (address.ends_with('/')) address.remove_suffix(1);
  if (!address.contains(':')) return Fail("bad ss host:port");

  // The padding of base64 may be escaped as "%3D".
  const std::string_view user = text.substr(0, at);
  // Decoded text without a colon is accepted here and becomes a password with the default method.
  // The second attempt demands a colon.
  if (const auto decoded = base64DecodeFlexible(user)) return serverOf(*decoded, address, "ss");
  if (const auto decoded = base64DecodeFlexible(UrlDecode(user)); decoded && decoded->contains(':'))
    return serverOf(*decoded, address, "ss");
  // Plain credentials, with their escapes resolved, or as written if that fails.
  return serverOf(DecodeQueryComponent(user).value_or(std::string(user)), address, "ss");
}

// Finds a "plugin" whose semicolons aren't escaped, which LinkQuery skips.
std::string rawQueryPlugin(std::string_view rawQuery) {
  constexpr std::string_view key = "plugin=";
  for (const std::string& parameter : Split(rawQuery, '&'))
    if (parameter.starts_with(key))
      if (auto value = DecodeQueryComponent(parameter.substr(key.size()))) return *std::move(value);
  return "";
}

// The core has no plugins, but its TCP transport with an HTTP header does what "obfs-local;obfs=http" does.
void applyObfsLocalPlugin(LinkQuery& query, std::string_view rawQuery) {
  // A header type or HTTP transport that the link names itself takes precedence over the plugin.
  if (!query.Get("headerType").empty() || query.Get("type") == "http") return;
  const std::vector<std::string> options = Split(query.Get("plugin", rawQueryPlugin(rawQuery)), ';');
  if (options.front() != "obfs-local") return;
  // Both are views into `options`, which has to outlive them.
  std::string_view mode;
  std::string_view host;
  for (std::string_view option : options) {
    if (!option.contains('=')) continue;
    // This shortens `option` to its name, which the next lines compare.
    const std::string_view value = CutOff(option, '=');
    if (option == "obfs") mode = value;
    if (option == "obfs-host") host = value;
  }
  // Other modes leave the query as it is. "obfs-local;obfs=http;obfs-host=web" sets the type
  // "tcp", the header type "http" and the host "web".
  if (mode != "http") return;
  query.Set("type", "tcp");
  query.Set("headerType", "http");
  if (!host.empty()) query.Set("host", host);
}

}  // namespace

Result<ParseResult> ParseShadowsocks(std::string_view link) {
  // The remark goes first, so that a "?" or "@" in it isn't taken for part of the link. If it
  // can't be unescaped, the tag is empty.
  const std::string remark = DecodeQueryComponent(CutOff(link, '#')).value_or("");
  const std::string_view rawQuery = CutOff(link, '?');
  link.remove_prefix(std::string_view("ss://").size());
  const Server server = TRY(link.contains('@') ? readCurrentForm(link) : readLegacyForm(link));
  LinkQuery query(rawQuery);
  // Has to come before StreamOfQuery, which reads the parameters set here.
  applyObfsLocalPlugin(query, rawQuery);

  json::object entry{{"address", server.Host},
                     {"port", server.Port},
                     {"password", server.Password},
                     {"method", server.Method}};
  // The identity uses the decoded parts, so the same server gives the same one whether its
  // credentials were in base64 or plain.
  return ParseResult{{{"protocol", "shadowsocks"},
                      {"tag", remark},
                      {"settings", json::object{{"servers", json::array({std::move(entry)})}}},
                      {"streamSettings", StreamOfQuery(query, "none")}},
                     fmt::format("ss:{}:{}@{}:{}", server.Method, server.Password, server.Host, server.Port)};
}
