#include "subscription/links/stream_links.h"

#include "base/encoding.h"
#include "base/host_port.h"
#include "model/protocols/client_values.h"
#include "model/stream/client_values.h"
#include "subscription/collect/account.h"
#include "subscription/links/masks.h"
#include "subscription/links/security.h"
#include "subscription/links/transport.h"

namespace subscription {
namespace {

constexpr std::string_view hybridKeyShare = "support-x25519mlkem768";

void erase(LinkParams& params, std::initializer_list<std::string_view> names) {
  for (const std::string_view name : names) params.erase(name);
}

void replaceIfPresent(LinkParams& params, std::string_view name, std::string_view value) {
  if (params.contains(name)) SetIfGiven(params, name, value);
}

// What an endpoint changes ----------------------------------------------------------------------------------

bool forcesSecurity(const Endpoint& endpoint) {
  return !endpoint.ForceTls.empty() && endpoint.ForceTls != "same";
}

const std::string& securityAt(const Endpoint& endpoint, const InboundView& inbound) {
  return forcesSecurity(endpoint) ? endpoint.ForceTls : inbound.Security;
}

// The overrides that URLs and VMess links have in common.
void applyEndpoint(const Endpoint& endpoint, const InboundView& inbound, LinkParams& params) {
  if (securityAt(endpoint, inbound) == "tls") ApplyExternalProxyTLSParams(endpoint, params);
  if (endpoint.ForceTls == "none") erase(params, {"alpn", "sni", "fp", "pcs", "cs"});
  replaceIfPresent(params, "host", endpoint.HostHeader);
  replaceIfPresent(params, "path", endpoint.Path);
  ApplyEndpointFinalMask(inbound.Stream, endpoint, params);

  // A browser's fingerprint brings its own cipher suites. Only "unsafe" uses the given ones.
  if (params.contains("cs") && params["fp"].empty()) params["fp"] = "unsafe";

  const bool needsTls13 =
      securityAt(endpoint, inbound) == "reality" || params.contains("flow") || params.contains("ech");
  if (const auto fingerprint = params.find("fp"); needsTls13 && fingerprint != params.end())
    fingerprint->second = Tls13Fingerprint(fingerprint->second);
}

void applyEndpointRealityParams(const Endpoint& endpoint, LinkParams& params) {
  if (endpoint.From != Endpoint::Source::Host) return;
  SetIfGiven(params, "sni", endpoint.Sni);
  SetIfGiven(params, "fp", endpoint.Fingerprint);
  if (endpoint.MihomoX25519) params.erase(hybridKeyShare);
}

LinkParams paramsAt(const Endpoint& endpoint, const InboundView& inbound, LinkParams params) {
  const std::string& security = securityAt(endpoint, inbound);
  if (security == "reality") applyEndpointRealityParams(endpoint, params);
  else if (inbound.Security == "reality")
    erase(params, {"pbk", "sid", "spx", "pqv", hybridKeyShare, "sni", "fp"});
  applyEndpoint(endpoint, inbound, params);
  if (endpoint.AllowInsecure && security != "none") params["allowInsecure"] = "1";
  if (forcesSecurity(endpoint)) params["security"] = security;
  else if (endpoint.From != Endpoint::Source::Inbound) params.try_emplace("security", security);
  return params;
}

// Links in the form of a URL --------------------------------------------------------------------------------

// `startOf` returns the link for an endpoint up to its "@".
std::vector<std::string> buildEndpointLinks(const Entry& entry, Names& names, LinkParams params,
                                            const auto& startOf) {
  const InboundView& inbound = *entry.Inbound;
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints) {
    const bool isLast = &endpoint == &entry.Endpoints.back();
    links.push_back(AppendQueryAndFragment(
        startOf(endpoint) + '@' + JoinHostPort(endpoint.Address, endpoint.Port.value_or(0)),
        paramsAt(endpoint, inbound, isLast ? std::move(params) : params),
        WithServerDescription(names.EndpointRemark(entry, endpoint, inbound.Network),
                              endpoint.ServerDescription)));
  }
  return links;
}

LinkParams streamParams(const Entry& entry) {
  const InboundView& inbound = *entry.Inbound;
  LinkParams params = ShareNetworkParams(inbound);
  const bool isSecured = inbound.Security == "tls" || inbound.Security == "reality";
  params["security"] = isSecured ? inbound.Security : "none";
  if (inbound.Security == "tls") ApplyShareTLSParams(inbound.Stream, params);
  if (inbound.Security == "reality") ApplyShareRealityParams(inbound.Stream, SubKey(entry.Client), params);
  return params;
}

// Shadowsocks apps know the HTTP disguise of a TCP stream as a plugin.
void useObfsPlugin(LinkParams& params) {
  params["plugin"] = "obfs-local;obfs=http;obfs-host=" + params["host"];
  erase(params, {"type", "headerType", "host", "path"});
}

// Clients of a 2022 method need the inbound's key as well as their own.
std::string shadowsocksUserinfo(const json::value& settings, const std::string& password) {
  const std::string_view method = FindText(settings, "method");
  if (!method.starts_with("2022"))
    return Base64Encode(fmt::format("{}:{}", method, password), Base64::UrlUnpadded);
  return fmt::format("{}:{}:{}", QueryEscape(method), QueryEscape(FindText(settings, "password")),
                     QueryEscape(password));
}

// VMess links -----------------------------------------------------------------------------------------------

std::string buildVmessLink(const Entry& entry, const Endpoint& endpoint, VmessMembers members, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  applyEndpoint(endpoint, inbound, members.Texts);
  SetIfGiven(members.Texts, "serverDescription", endpoint.ServerDescription);
  json::object& object = members.Others;
  for (const auto& [name, text] : members.Texts) object[name] = text;
  object["v"] = "2";
  object["ps"] = names.EndpointRemark(entry, endpoint, inbound.Network);
  object["add"] = WithoutBrackets(endpoint.Address);
  object["port"] = endpoint.Port.value_or(0);
  object["tls"] = securityAt(endpoint, inbound);
  object["id"] = entry.Client.ID;
  object["scy"] = NormalizeVmessSecurity(entry.Client.Security);
  return "vmess://" + Base64Encode(WrittenJson(std::move(object)));
}

}  // namespace

std::vector<std::string> GenVlessLink(const Entry& entry, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  LinkParams params = streamParams(entry);
  params["encryption"] = VlessClientEncryption(inbound.Settings);
  if (inbound.Security == "reality") params[hybridKeyShare] = "true";
  SetIfGiven(params, "flow", VlessFlow(entry, inbound.Security));

  // An id need not be a UUID: the core accepts any short text.
  return buildEndpointLinks(entry, names, std::move(params), [&](const Endpoint& endpoint) {
    return "vless://" + UrlEncode(ApplyVlessRoute(entry.Client.ID, endpoint.VlessRoute));
  });
}

std::vector<std::string> GenTrojanLink(const Entry& entry, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  LinkParams params = streamParams(entry);
  if (!inbound.Row.DisableFlow && inbound.Network == "tcp" && inbound.Security == "reality")
    SetIfGiven(params, "flow", entry.Client.Flow);
  const std::string start = "trojan://" + UrlEncode(entry.Client.Password);
  return buildEndpointLinks(entry, names, std::move(params), [&](const Endpoint&) { return start; });
}

std::vector<std::string> GenShadowsocksLink(const Entry& entry, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  LinkParams params = ShareNetworkParams(inbound);
  if (inbound.Security == "tls") {
    params["security"] = "tls";
    ApplyShareTLSParams(inbound.Stream, params);
  }
  if (inbound.Network == "tcp" && params.contains("headerType")) useObfsPlugin(params);
  const std::string start = "ss://" + shadowsocksUserinfo(inbound.Settings, entry.Client.Password);
  return buildEndpointLinks(entry, names, std::move(params), [&](const Endpoint&) { return start; });
}

std::vector<std::string> GenVmessLink(const Entry& entry, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  VmessMembers members = VmessNetworkMembers(inbound);
  if (inbound.Security == "tls") ApplyShareTLSParams(inbound.Stream, members.Texts);
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints)
    links.push_back(buildVmessLink(entry, endpoint, members, names));
  return links;
}

}  // namespace subscription
