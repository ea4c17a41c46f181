#include "subscription/clash/stream.h"

#include "base/encoding.h"
#include "base/json_members.h"
#include "base/text.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "model/stream/rules.h"
#include "subscription/clash/xhttp.h"

namespace subscription::clash {
namespace {

constexpr std::size_t pinDigits = 64;
constexpr std::size_t realityKeyBytes = 32;
constexpr std::size_t longestShortId = 16;

std::string printed(const json::value& value) {
  return value.is_string() ? std::string(value.get_string()) : value.is_null() ? "" : CompactJson(value);
}

json::object tlsData(const json::value& tls) {
  const json::value& settings = At(tls, "settings");
  return {{"serverName", At(tls, "serverName")},
          {"alpn", At(tls, "alpn")},
          {"fingerprint", At(settings, "fingerprint")},
          {"pin-sha256", At(settings, "pinnedPeerCertSha256")}};
}

json::object realityData(const json::value& reality) {
  const json::value& settings = At(reality, "settings");
  return {{"publicKey", At(settings, "publicKey")},
          {"fingerprint", At(settings, "fingerprint")},
          {"serverName", printed(FirstOf(reality, "serverNames"))},
          {"shortId", printed(FirstOf(reality, "shortIds"))}};
}

// For WebSocket and HTTPUpgrade.
json::object httpOptions(const json::value& settings) {
  json::object options;
  SetIfGiven(options, "path", FindText(settings, "path"));
  if (const std::string_view host = TransportHost(settings); !host.empty())
    options["headers"] = json::object{{"Host", host}};
  return options;
}

// The plugin always requests "/".
bool tcpHeaderAcceptsRootPath(const json::value& request) {
  const auto paths = Elements(request, "path");
  return paths.empty() || std::ranges::find(paths, json::value("/")) != paths.end();
}

// Clash has an HTTP header only as the obfuscation plugin of Shadowsocks.
bool applyTcpHeader(json::object& proxy, const json::value& header) {
  const std::string_view type = FindText(header, "type");
  if (type.empty() || type == "none") return true;
  const json::value& request = At(header, "request");
  if (FindText(proxy, "type") != "ss" || type != "http" || !tcpHeaderAcceptsRootPath(request)) return false;
  json::object options{{"mode", "http"}};
  SetIfGiven(options, "host", Trim(SearchHost(FindMember(request, "headers"))));
  proxy["plugin"] = "obfs";
  proxy["plugin-opts"] = std::move(options);
  return true;
}

// mihomo silently speaks bare TCP in place of a transport that it lacks for a protocol.
bool applyTransport(json::object& proxy, const json::object& stream) {
  const std::string_view network = FindText(stream, "network");
  if (network.empty() || network == "tcp") {
    proxy["network"] = "tcp";
    return applyTcpHeader(proxy, At(At(stream, "tcpSettings"), "header"));
  }
  if (FindText(proxy, "type") == "ss") return false;
  proxy["network"] = network;
  if (network == "ws") {
    SetIfGiven(proxy, "ws-opts", httpOptions(At(stream, "wsSettings")));
  } else if (network == "httpupgrade") {
    json::object options = httpOptions(At(stream, "httpupgradeSettings"));
    options["v2ray-http-upgrade"] = true;
    proxy["network"] = "ws";
    proxy["ws-opts"] = std::move(options);
  } else if (network == "grpc") {
    if (const std::string_view name = FindText(At(stream, "grpcSettings"), "serviceName"); !name.empty())
      proxy["grpc-opts"] = json::object{{"grpc-service-name", name}};
  } else if (network == "xhttp" && FindText(proxy, "type") == "vless") {
    SetIfGiven(proxy, "xhttp-opts", BuildXhttpClashOpts(At(stream, "xhttpSettings")));
  } else {
    return false;
  }
  return true;
}

void putServerName(json::object& proxy, std::string_view name) {
  SetIfGiven(proxy, "servername", name);
  if (FindText(proxy, "type") == "trojan") SetIfGiven(proxy, "sni", name);
}

void applyTls(json::object& proxy, const json::value& tls) {
  const json::value& ofEndpoint = At(tls, "settings");
  putServerName(proxy, FindText(tls, "serverName"));
  const std::string_view fingerprint = FindText(tls, "fingerprint");
  SetIfGiven(proxy, "client-fingerprint",
             proxy.contains("flow") ? Tls13Fingerprint(fingerprint) : std::string(fingerprint));
  SetIfGiven(proxy, "alpn", TextsOf(At(tls, "alpn")));
  if (At(ofEndpoint, "allowInsecure") == true) proxy["skip-cert-verify"] = true;

  const std::vector<std::string> pins = TextsOf(At(tls, "pin-sha256"));
  SetIfGiven(proxy, "pin-sha256", pins);
  // mihomo enforces only "fingerprint". An endpoint with pins of its own shows another certificate.
  const std::vector<std::string> own = TextsOf(At(ofEndpoint, "pinnedPeerCertSha256"));
  SetIfGiven(proxy, "fingerprint", MihomoCertFingerprint(own.empty() ? pins : own));
}

bool applyReality(json::object& proxy, const json::value& reality) {
  const auto key = Base64DecodeAny(FindText(reality, "publicKey"));
  const std::string_view shortId = FindText(reality, "shortId");
  if (!key || key->size() != realityKeyBytes || shortId.size() > longestShortId || !HexDecode(shortId))
    return false;
  json::object options{{"public-key", Base64Encode(*key, Base64::UrlUnpadded)},
                       {"support-x25519mlkem768", true}};
  SetIfGiven(options, "short-id", shortId);
  proxy["reality-opts"] = std::move(options);
  putServerName(proxy, FindText(reality, "serverName"));
  // With any other fingerprint, mihomo fails to connect.
  const std::string_view fingerprint = FindText(reality, "fingerprint");
  proxy["client-fingerprint"] = IsCommonFingerprint(fingerprint) ? Tls13Fingerprint(fingerprint) : "chrome";
  return true;
}

// Whatever a proxy says, mihomo speaks Trojan only with TLS, and Shadowsocks only without.
bool applySecurity(json::object& proxy, const json::object& stream) {
  const std::string_view security = FindText(stream, "security");
  const bool encrypted = !security.empty() && security != "none";
  if (FindText(proxy, "type") == (encrypted ? "ss" : "trojan")) return false;
  proxy["tls"] = encrypted;
  if (security == "reality") return applyReality(proxy, At(stream, "realitySettings"));
  if (security == "tls") applyTls(proxy, At(stream, "tlsSettings"));
  return security == "tls" || !encrypted;
}

}  // namespace

json::object StreamData(const json::value& stream) {
  const std::string_view network = FindText(stream, "network");
  const std::string_view security = FindText(stream, "security");
  json::object data{{"network", network}, {"security", security}};
  if (security == "tls") data["tlsSettings"] = tlsData(At(stream, "tlsSettings"));
  if (security == "reality") data["realitySettings"] = realityData(At(stream, "realitySettings"));
  data.emplace("finalmask", At(stream, "finalmask"));
  const std::string transport = std::string(network.empty() ? "tcp" : network) + "Settings";
  data.emplace(transport, At(stream, transport));
  return data;
}

bool ApplyStream(json::object& proxy, const json::object& stream) {
  // mihomo has no masks, and a server with these would not understand it.
  const json::value& mask = At(stream, "finalmask");
  if (!mask.is_null() && HasTwoSidedMask(mask, StreamUsesUdp(stream) ? "udp" : "tcp")) return false;
  return applyTransport(proxy, stream) && applySecurity(proxy, stream);
}

std::string MihomoCertFingerprint(const std::vector<std::string>& pins) {
  for (const std::string& pin : pins) {
    const std::string digits = HysteriaPinHex(pin);
    const auto bytes = HexDecode(digits);
    if (digits.size() != pinDigits || !bytes) continue;
    std::string pairs;
    for (const unsigned char byte : *bytes) pairs += fmt::format("{}{:02X}", pairs.empty() ? "" : ":", byte);
    return pairs;
  }
  return "";
}

}  // namespace subscription::clash
