#include "subscription/xray/outbounds.h"

#include "base/text.h"
#include "model/links/reader.h"
#include "model/protocols/client_values.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "subscription/collect/overrides.h"
#include "subscription/links/security.h"
#include "subscription/links/syntax.h"
#include "subscription/links/transport.h"
#include "subscription/xray/stream.h"

namespace subscription {
namespace {

constexpr int userLevel = 8;  // the one in the policy of the client template
constexpr int hysteriaVersion = 2;  // the only one that the core accepts

// An outbound in the making. Settings starts with the address and the port.
struct Draft {
  const InboundView& Inbound;
  const ::Client& Client;
  const subscription::Endpoint& Endpoint;
  json::object Settings;
  json::object Stream;
  json::object Mux;
};

void genVnext(Draft& draft) {
  draft.Settings.insert({{"id", draft.Client.ID},
                         {"security", NormalizeVmessSecurity(draft.Client.Security)},
                         {"level", userLevel}});
}

void genVless(Draft& draft) {
  const InboundView& inbound = draft.Inbound;
  draft.Settings.insert({{"id", ApplyVlessRoute(draft.Client.ID, draft.Endpoint.VlessRoute)},
                         {"encryption", VlessClientEncryption(inbound.Settings)},
                         {"level", userLevel}});
  if (draft.Client.Flow.empty() || inbound.Row.DisableFlow ||
      !VlessFlowAllowed(inbound.Network, FindText(draft.Stream, "security"), inbound.Settings))
    return;
  draft.Settings["flow"] = draft.Client.Flow;
  if (!draft.Mux.empty()) draft.Mux["concurrency"] = -1;  // a flow can't multiplex TCP, only UDP
}

void genServer(Draft& draft) {
  json::object server = std::move(draft.Settings);
  server.insert({{"password", draft.Client.Password}, {"level", userLevel}});
  if (draft.Inbound.Row.Protocol == "shadowsocks") {
    const std::string_view method = FindText(draft.Inbound.Settings, "method");
    const std::string_view serverKey = FindText(draft.Inbound.Settings, "password");
    server["method"] = method;
    if (method.starts_with("2022") && !serverKey.empty())
      server["password"] = fmt::format("{}:{}", serverKey, draft.Client.Password);
  }
  draft.Settings = {{"servers", json::array({std::move(server)})}};
}

void genHy(Draft& draft) {
  draft.Settings["version"] = hysteriaVersion;
  json::object hysteria{{"version", hysteriaVersion}, {"auth", draft.Client.Auth}};
  if (const json::value* server = FindMember(draft.Inbound.Stream, "hysteriaSettings")) {
    if (const std::int64_t timeout = PositiveInteger(*server, "udpIdleTimeout"))
      hysteria["udpIdleTimeout"] = timeout;
    if (const json::object* masquerade = FindObject(*server, "masquerade"))
      hysteria["masquerade"] = *masquerade;
    if (const json::object* added = FindObject(*server, "finalmask")) {
      json::value& masks = draft.Stream["finalmask"];
      masks = MergeFinalMask(masks, *added);
      UpgradeLegacyUDPHop(masks);
      NormalizeUDPHop(masks);
    }
  }
  draft.Stream["hysteriaSettings"] = std::move(hysteria);
  draft.Stream["network"] = "hysteria";
  draft.Stream["security"] = "tls";
}

void genMasque(Draft& draft) {
  json::object masque{{"user", draft.Client.Email}, {"pass", draft.Client.Password}};
  if (const json::object* server = FindObject(draft.Inbound.Stream, "masqueSettings"))
    if (const std::string_view path = FindText(*server, "path"); !path.empty()) masque["path"] = path;
  draft.Stream["masqueSettings"] = std::move(masque);
  draft.Stream["network"] = "masque";
  draft.Stream["security"] = "tls";
  draft.Mux.clear();
}

std::optional<json::object> genWireguard(const Entry& entry, const std::string& address) {
  const Client& client = entry.Client;
  if (client.PrivateKey.empty()) return std::nullopt;
  json::object peer{{"endpoint", address}, {"allowedIPs", json::array{"0.0.0.0/0", "::/0"}}};
  if (!entry.Inbound->PublicKey.empty()) peer["publicKey"] = entry.Inbound->PublicKey;
  if (!client.PreSharedKey.empty()) peer["preSharedKey"] = client.PreSharedKey;
  if (const std::int64_t seconds = KeepAliveSeconds(client); seconds > 0) peer["keepAlive"] = seconds;

  json::object settings{{"secretKey", client.PrivateKey}, {"peers", json::array({std::move(peer)})}};
  if (!client.AllowedIPs.empty()) settings["address"] = json::value_from(client.AllowedIPs);
  if (const std::int64_t mtu = PositiveInteger(entry.Inbound->Settings, "mtu")) settings["mtu"] = mtu;
  return json::object{{"protocol", "wireguard"}, {"tag", "proxy"}, {"settings", std::move(settings)}};
}

// XHTTP with "xmux" multiplexes by itself.
json::object muxOf(const Endpoint& endpoint, const json::object& stream, const json::object& global) {
  if (!endpoint.MuxParams.empty())
    if (auto own = ParseJsonObject(endpoint.MuxParams)) return *std::move(own);
  const json::object* xhttp = FindObject(stream, "xhttpSettings");
  return xhttp && xhttp->contains("xmux") ? json::object() : global;
}

// The core refuses unencrypted VLESS to a public address, unless it is written in the older, nested form.
void nestUnencryptedVless(json::object& outbound) {
  const json::object* stream = FindObject(outbound, "streamSettings");
  const std::string_view security = stream ? FindText(*stream, "security") : "";
  json::object* settings = FindObject(outbound, "settings");
  if (FindText(outbound, "protocol") != "vless" || security == "tls" || security == "reality" || !settings ||
      FindText(*settings, "encryption") != "none")
    return;
  json::object user = std::move(*settings);
  json::object server{{"address", user["address"]}, {"port", user["port"]}};
  user.erase("address");
  user.erase("port");
  server["users"] = json::array({std::move(user)});
  *settings = {{"vnext", json::array({std::move(server)})}};
}

// The core refuses pins in base64, and the fingerprint "none".
void mendTls(json::object& tls) {
  if (FindText(tls, "fingerprint") == "none") tls.erase("fingerprint");
  const std::vector<std::string> pins = CommaList(FindText(tls, "pinnedPeerCertSha256"));
  if (!pins.empty()) tls["pinnedPeerCertSha256"] = JoinPinsInHex(pins);
}

// One value that the core refuses makes the whole configuration useless.
json::object acceptable(json::object outbound) {
  nestUnencryptedVless(outbound);
  if (json::object* stream = FindObject(outbound, "streamSettings"))
    if (json::object* tls = FindObject(*stream, "tlsSettings")) mendTls(*tls);
  return outbound;
}

std::string_view withoutBrackets(std::string_view address) {
  return address.starts_with('[') && address.ends_with(']') ? address.substr(1, address.size() - 2) : address;
}

}  // namespace

std::optional<json::object> ProxyOutbound(const Entry& entry, const Endpoint& endpoint,
                                          const json::object& stream, const json::object& mux) {
  constexpr std::pair<std::string_view, void (*)(Draft&)> writers[] = {
      {"vmess", genVnext},        {"vless", genVless}, {"trojan", genServer},
      {"shadowsocks", genServer}, {"hysteria", genHy}, {"masque", genMasque},
  };
  const std::string& protocol = entry.Inbound->Row.Protocol;
  const std::int64_t port = endpoint.Port.value_or(entry.Inbound->Row.Port);
  if (protocol == "wireguard") return genWireguard(entry, JoinHostPort(endpoint.Address, port));
  const auto writer = std::ranges::find(writers, protocol, [](const auto& row) { return row.first; });
  if (writer == std::end(writers)) return std::nullopt;

  Draft draft{*entry.Inbound,
              entry.Client,
              endpoint,
              {{"address", withoutBrackets(endpoint.Address)}, {"port", port}},
              EndpointStream(stream, endpoint),
              muxOf(endpoint, stream, mux)};
  writer->second(draft);
  json::object outbound{{"protocol", protocol},
                        {"tag", "proxy"},
                        {"settings", std::move(draft.Settings)},
                        {"streamSettings", std::move(draft.Stream)}};
  if (!draft.Mux.empty()) outbound["mux"] = std::move(draft.Mux);
  return acceptable(std::move(outbound));
}

std::optional<json::object> ParsedExternalOutbound(std::string_view link) {
  auto parsed = ParseLink(link);
  if (!parsed) return std::nullopt;
  parsed->Outbound["tag"] = "proxy";
  return acceptable(std::move(parsed->Outbound));
}

}  // namespace subscription
