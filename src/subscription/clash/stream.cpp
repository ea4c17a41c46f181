#include "subscription/clash/stream.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "model/stream/rules.h"

namespace subscription::clash {
namespace {

// Returns the options of WebSocket and of HTTPUpgrade.
json::object httpOptions(const json::value& settings) {
  json::object options;
  SetIfGiven(options, "path", FindText(settings, "path"));
  if (const std::string_view host = TransportHost(settings); !host.empty())
    options["headers"] = json::object{{"Host", host}};
  return options;
}

// Clash has an HTTP header only as the obfuscation plugin of Shadowsocks.
bool applyTcpHeader(json::object& proxy, const json::value& header) {
  const std::string_view type = FindText(header, "type");
  if (type.empty() || type == "none") return true;
  if (FindText(proxy, "type") != "ss" || !FitsObfsPlugin(header)) return false;
  json::object options{{"mode", "http"}};
  SetIfGiven(options, "host", Trim(SearchHost(FindMember(At(header, "request"), "headers"))));
  proxy["plugin"] = "obfs";
  proxy["plugin-opts"] = std::move(options);
  return true;
}

// Returns the service for which mihomo asks at "/service/Tun"; empty if the core answers elsewhere.
std::string_view grpcService(std::string_view name) {
  if (!name.starts_with('/')) return name;
  // The core's other form is a whole path, maybe with a second one for "multi".
  name.remove_prefix(1);
  name = name.substr(0, name.find('|'));
  return name.ends_with("/Tun") ? name.substr(0, name.size() - 4) : "";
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
    SetIfGiven(options, "path", WithoutEarlyData(FindText(options, "path")));
    options["v2ray-http-upgrade"] = true;
    proxy["network"] = "ws";
    proxy["ws-opts"] = std::move(options);
  } else if (network == "grpc") {
    const std::string_view service = grpcService(FindText(At(stream, "grpcSettings"), "serviceName"));
    if (service.empty()) return false;
    proxy["grpc-opts"] = json::object{{"grpc-service-name", service}};
  } else if (network == "xhttp" && FindText(proxy, "type") == "vless") {
    SetIfGiven(proxy, "xhttp-opts", BuildXhttpClashOpts(At(stream, "xhttpSettings")));
  } else {
    return false;
  }
  return true;
}

}  // namespace

json::object TransportOf(const json::value& stream) {
  const std::string_view network = FindText(stream, "network");
  const std::string settings = std::string(network.empty() ? "tcp" : network) + "Settings";
  return {{"network", network}, {"finalmask", At(stream, "finalmask")}, {settings, At(stream, settings)}};
}

bool ApplyStream(json::object& proxy, const json::object& stream, const ClientTls& tls) {
  const std::string_view network = FindText(stream, "network");
  if (!CarriesTransport(tls.Security, network)) return false;
  // mihomo has no masks, and a server with these would not understand it.
  const bool isUdp = UsesUdp(network, tls.Security, tls.Alpn);
  if (HasTwoSidedMask(At(stream, "finalmask"), isUdp ? "udp" : "tcp")) return false;
  return applyTransport(proxy, stream) && ApplySecurity(proxy, tls);
}

}  // namespace subscription::clash
