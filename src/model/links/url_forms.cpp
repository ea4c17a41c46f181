#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/links/forms.h"
#include "model/links/stream.h"

namespace {

constexpr std::int64_t defaultPort = 443;

json::object outboundOf(std::string_view protocol, const LinkUrl& url, json::object settings) {
  return {{"protocol", protocol}, {"tag", url.Remark}, {"settings", std::move(settings)}};
}

std::string identityOf(std::string_view prefix, const LinkUrl& url) {
  return fmt::format("{}{}@{}:{}?{}", prefix, url.User, url.Host, url.PortOr(defaultPort),
                     url.Query.Canonical());
}

json::object hysteriaStream(const LinkUrl& url) {
  const LinkQuery& query = url.Query;
  json::object stream{{"network", "hysteria"},
                      {"security", "tls"},
                      {"hysteriaSettings", {{"version", 2}, {"auth", url.User}, {"udpIdleTimeout", 60}}},
                      {"tlsSettings",
                       {{"serverName", query.GetAny({"sni", "peer"})},
                        {"alpn", CommaArray(query.Get("alpn"), {"h3"})},
                        {"fingerprint", query.Get("fp")},
                        {"echConfigList", query.Get("ech")},
                        {"verifyPeerCertByName", query.Get("vcn")},
                        {"pinnedPeerCertSha256", query.Get("pinSHA256")}}}};
  ApplyFinalMask(stream, query);
  ApplyHysteria2Masks(stream, query);
  return stream;
}

json::array allAddresses() { return {"0.0.0.0/0", "::/0"}; }

std::string wireguardEndpoint(const LinkUrl& url) {
  return url.Port.empty() ? url.Host : Bracketed(url.Host) + ':' + url.Port;
}

json::object wireguardPeer(const LinkUrl& url) {
  const LinkQuery& query = url.Query;
  json::object peer{{"publicKey", query.GetAny({"publickey", "publicKey", "public_key", "peerPublicKey"})},
                    {"endpoint", wireguardEndpoint(url)},
                    {"allowedIPs", CommaArray(query.GetAny({"allowedips", "allowed_ips"}), allAddresses())}};
  const std::string_view key = query.GetAny({"presharedkey", "preshared_key", "pre-shared-key", "psk"});
  if (!key.empty()) peer["preSharedKey"] = key;
  const std::string_view keepAlive =
      query.GetAny({"keepalive", "persistentkeepalive", "persistent_keepalive"});
  if (const auto seconds = ParseSignedInteger(keepAlive)) peer["keepAlive"] = *seconds;
  return peer;
}

json::object wireguardSettings(const LinkUrl& url) {
  json::object settings{{"secretKey", url.User},
                        {"address", CommaArray(url.Query.GetAny({"address", "ip"}), allAddresses())},
                        {"peers", json::array({wireguardPeer(url)})}};
  if (const auto mtu = ParseSignedInteger(url.Query.Get("mtu"))) settings["mtu"] = *mtu;
  json::array reserved;
  for (const std::string& item : CommaList(url.Query.Get("reserved")))
    if (const auto byte = ParseSignedInteger(item)) reserved.push_back(*byte);
  if (!reserved.empty()) settings["reserved"] = std::move(reserved);
  return settings;
}

// Hysteria's links may list ports, as "host:443,20000-30000". Leaves only the first, and returns the list.
std::string takePorts(std::string& link) {
  const std::size_t authority = link.find("://") + 3;
  const std::size_t end = std::min(link.find_first_of("/?#", authority), link.size());
  const std::size_t start = link.find_last_not_of("0123456789,-", end - 1) + 1;
  std::string ports = link.substr(start, end - start);
  const std::size_t more = ports.find_first_of(",-");
  if (link[start - 1] != ':' || more == ports.npos) return "";
  link.erase(start + more, ports.size() - more);
  return ports;
}

}  // namespace

Result<ParseResult> ParseVless(std::string_view link) {
  const LinkUrl url = TRY(LinkUrl::Parse(link));
  json::object outbound = outboundOf("vless", url,
                                     {{"address", url.Host},
                                      {"port", url.PortOr(defaultPort)},
                                      {"id", url.User},
                                      {"flow", url.Query.Get("flow")},
                                      {"encryption", url.Query.Get("encryption", "none")}});
  outbound["streamSettings"] = StreamOfQuery(url.Query, "none");
  return ParseResult{std::move(outbound), identityOf("vless:vless://", url), AllowsInsecure(url.Query)};
}

Result<ParseResult> ParseTrojan(std::string_view link) {
  const LinkUrl url = TRY(LinkUrl::Parse(link));
  json::object server{{"address", url.Host}, {"port", url.PortOr(defaultPort)}, {"password", url.User}};
  json::object outbound = outboundOf("trojan", url, {{"servers", json::array({std::move(server)})}});
  outbound["streamSettings"] = StreamOfQuery(url.Query, "tls");
  return ParseResult{std::move(outbound), identityOf("trojan:trojan://", url), AllowsInsecure(url.Query)};
}

Result<ParseResult> ParseHysteria2(std::string_view text) {
  std::string link(text);
  const std::string ports = takePorts(link);
  LinkUrl url = TRY(LinkUrl::Parse(link));
  if (!ports.empty() && url.Query.Get("mport").empty()) url.Query.Set("mport", ports);
  json::object outbound =
      outboundOf("hysteria", url, {{"address", url.Host}, {"port", url.PortOr(defaultPort)}, {"version", 2}});
  outbound["streamSettings"] = hysteriaStream(url);
  return ParseResult{std::move(outbound), identityOf("hysteria2:", url), AllowsInsecure(url.Query)};
}

Result<ParseResult> ParseWireguard(std::string_view link) {
  const LinkUrl url = TRY(LinkUrl::Parse(link));
  return ParseResult{
      outboundOf("wireguard", url, wireguardSettings(url)),
      fmt::format("wireguard:{}@{}?{}", url.User, wireguardEndpoint(url), url.Query.Canonical())};
}
