#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/links/reader.h"
#include "subscription/clash/protocols.h"
#include "subscription/clash/proxies.h"
#include "subscription/clash/stream.h"

namespace subscription::clash {
namespace {

// `server` has "address" and "port".
Proxy reachedAt(const json::value& server, Proxy proxy) {
  return WithServer(std::move(proxy), FindText(server, "address"), IntegerOf(At(server, "port")));
}

// The form is "mlkem768x25519plus.LOOK.RESUMPTION.[PADDING...]KEY...", with keys of X25519 or ML-KEM-768.
bool isVlessEncryption(std::string_view text) {
  constexpr std::size_t longestPadding = 19;
  const std::vector<std::string> parts = Split(text, '.');
  if (parts.size() < 4 || parts[0] != "mlkem768x25519plus") return false;
  if (parts[1] != "native" && parts[1] != "xorpub" && parts[1] != "random") return false;
  if (parts[2] != "0rtt" && parts[2] != "1rtt") return false;
  const auto isKey = [](const std::string& part) {
    const std::size_t size = Base64Decode(part, Base64::UrlUnpadded).value_or("").size();
    return size == 32 || size == 1184;
  };
  const auto isPadding = [](const std::string& part) {
    return part.size() <= longestPadding && std::ranges::count(part, '-') == 2 &&
           part.find_first_not_of("0123456789-") == part.npos;
  };
  const auto keys = std::find_if_not(parts.begin() + 3, parts.end(), isPadding);
  return keys != parts.end() && std::all_of(keys, parts.end(), isKey);
}

// mihomo refuses any flow but Vision, and an encryption that it can't read.
Proxy clashVlessFromExternal(const json::value& settings) {
  const std::string_view flow = FindText(settings, "flow");
  const std::string encryption = Trim(FindText(settings, "encryption"));
  if (!flow.empty() && flow != "none" && !flow.starts_with("xtls-rprx-vision")) return std::nullopt;
  if (!encryption.empty() && encryption != "none" && !isVlessEncryption(encryption)) return std::nullopt;
  return reachedAt(settings, VlessProxy(FindText(settings, "id"), flow, encryption));
}

Proxy externalAccount(std::string_view protocol, const json::value& settings) {
  if (protocol == "vless") return clashVlessFromExternal(settings);
  if (protocol == "vmess") {
    const json::value& server = FirstOf(settings, "vnext");
    const json::value& user = FirstOf(server, "users");
    return reachedAt(server, VmessProxy(FindText(user, "id"), FindText(user, "security")));
  }
  const json::value& server = FirstOf(settings, "servers");
  const std::string_view password = FindText(server, "password");
  if (protocol == "trojan") return reachedAt(server, TrojanProxy(password));
  if (protocol == "shadowsocks")
    return reachedAt(server, ShadowsocksProxy(FindText(server, "method"), password));
  return std::nullopt;
}

Proxy clashWireguardFromExternal(const json::value& settings) {
  const json::value& peer = FirstOf(settings, "peers");
  const std::string endpoint = Trim(FindText(peer, "endpoint"));
  const auto parts = SplitHostPort(endpoint);
  if (!parts) return std::nullopt;
  const WireguardKeys keys{FindText(settings, "secretKey"), FindText(peer, "publicKey"),
                           FindText(peer, "preSharedKey")};
  return WithServer(WireguardProxy(keys, TextsOf(At(settings, "address"))), parts->Host,
                    ParseInteger(parts->Port).value_or(0));
}

}  // namespace

Proxy ClashProxyFromExternal(std::string_view link) {
  const auto parsed = ParseLink(link);
  if (!parsed) return std::nullopt;
  const std::string_view protocol = FindText(parsed->Outbound, "protocol");
  const json::value& settings = At(parsed->Outbound, "settings");
  const json::value& stream = At(parsed->Outbound, "streamSettings");
  if (protocol == "wireguard") return clashWireguardFromExternal(settings);

  Proxy proxy = externalAccount(protocol, settings);
  ClientTls tls = TlsOfOutbound(stream);
  tls.AllowInsecure = parsed->AllowInsecure;
  FitFingerprint(tls, proxy && proxy->contains("flow"));
  if (protocol == "hysteria")
    return reachedAt(settings, HysteriaProxy(FindText(At(stream, "hysteriaSettings"), "auth"), stream, tls));
  if (!proxy || !stream.is_object() || !ApplyStream(*proxy, stream.get_object(), tls)) return std::nullopt;
  return proxy;
}

}  // namespace subscription::clash
