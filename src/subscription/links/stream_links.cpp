#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "model/protocols/client_values.h"
#include "model/stream/client_values.h"
#include "model/stream/rules.h"
#include "subscription/collect/client_side.h"
#include "subscription/links/parameters.h"
#include "subscription/links/protocol_links.h"

namespace subscription {
namespace {

void replaceIfPresent(LinkParams& params, std::string_view name, std::string_view value) {
  if (params.contains(name)) SetIfGiven(params, name, value);
}

// Sets what URLs and VMess links have in common.
void applyEndpoint(const Endpoint& endpoint, const InboundView& inbound, const ClientTls& tls,
                   LinkParams& params) {
  ApplySecurityParams(tls, params);
  replaceIfPresent(params, "host", endpoint.HostHeader);
  replaceIfPresent(params, "path", endpoint.Path);
  if (inbound.Network == "httpupgrade") params["path"] = WithoutEarlyData(params["path"]);
  ApplyEndpointFinalMask(inbound.Stream, endpoint, params);
}

// Links in the form of a URL --------------------------------------------------------------------------------

// Writes a link for each endpoint. `begin` adds the account's parameters and returns what precedes the "@".
std::vector<std::string> writeLinks(const Entry& entry, Names& names, const LinkParams& common,
                                    const auto& begin) {
  const InboundView& inbound = *entry.Inbound;
  const ClientTls own = TlsOf(entry, RealityNames::Random);
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints) {
    const ClientTls tls = TlsAt(entry, endpoint, own);
    if (!CarriesTransport(tls.Security, inbound.Network)) continue;
    LinkParams params = common;
    applyEndpoint(endpoint, inbound, tls, params);
    if (tls.Security == "tls" || tls.Security == "reality") params["security"] = tls.Security;
    else if (endpoint.From != Endpoint::Source::Inbound) params["security"] = "none";
    if (AcceptsAny(tls)) params["allowInsecure"] = "1";
    const std::string start = begin(endpoint, tls, params);
    links.push_back(AppendQueryAndFragment(
        start + '@' + JoinHostPort(endpoint.Address, endpoint.Port.value_or(0)), params,
        WithServerDescription(names.EndpointRemark(entry, endpoint, inbound.Network),
                              endpoint.ServerDescription)));
  }
  return links;
}

LinkParams streamParams(const InboundView& inbound) {
  LinkParams params = ShareNetworkParams(inbound);
  params["security"] = "none";
  return params;
}

// Shadowsocks apps know the HTTP disguise of a TCP stream as a plugin.
void useObfsPlugin(LinkParams& params) {
  params["plugin"] = "obfs-local;obfs=http;obfs-host=" + params["host"];
  for (const char* name : {"type", "headerType", "host", "path"}) params.erase(name);
}

// Clients of a 2022 method need the inbound's key as well as their own.
std::string shadowsocksUserinfo(const json::value& settings, const std::string& password) {
  const std::string_view method = FindText(settings, "method");
  if (!method.starts_with("2022"))
    return Base64Encode(fmt::format("{}:{}", method, password), Base64::UrlUnpadded);
  return fmt::format("{}:{}:{}", UrlEncode(method), UrlEncode(FindText(settings, "password")),
                     UrlEncode(password));
}

// VMess links -----------------------------------------------------------------------------------------------

std::string buildVmessLink(const Entry& entry, const Endpoint& endpoint, const ClientTls& tls,
                           VmessMembers members, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  applyEndpoint(endpoint, inbound, tls, members.Texts);
  SetIfGiven(members.Texts, "serverDescription", endpoint.ServerDescription);
  if (AcceptsAny(tls)) members.Texts["insecure"] = "1";
  json::object& object = members.Others;
  for (const auto& [name, text] : members.Texts) object[name] = text;
  object["v"] = "2";
  object["ps"] = names.EndpointRemark(entry, endpoint, inbound.Network);
  object["add"] = WithoutBrackets(endpoint.Address);
  object["port"] = endpoint.Port.value_or(0);
  object["tls"] = tls.Security;
  object["id"] = entry.Client.ID;
  object["scy"] = VmessCipher(NormalizeVmessSecurity(entry.Client.Security), tls.Security);
  return "vmess://" + Base64Encode(WrittenJson(std::move(object)));
}

}  // namespace

std::vector<std::string> GenVlessLink(const Entry& entry, Names& names) {
  LinkParams params = streamParams(*entry.Inbound);
  params["encryption"] = VlessClientEncryption(entry.Inbound->Settings);
  return writeLinks(entry, names, params,
                    [&](const Endpoint& endpoint, const ClientTls& tls, LinkParams& params) {
                      if (tls.Security == "reality" && !endpoint.MihomoX25519)
                        params["support-x25519mlkem768"] = "true";
                      // Apps on sing-box refuse everything for a flow that they don't know.
                      SetIfGiven(params, "flow", CoreFlow(VlessFlow(entry, tls.Security)));
                      // An id need not be a UUID: the core accepts any short text.
                      return "vless://" + UrlEncode(ApplyVlessRoute(entry.Client.ID, endpoint.VlessRoute));
                    });
}

std::vector<std::string> GenTrojanLink(const Entry& entry, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  const bool mayFlow = !inbound.Row.DisableFlow && inbound.Network == "tcp";
  return writeLinks(entry, names, streamParams(inbound),
                    [&](const Endpoint&, const ClientTls& tls, LinkParams& params) {
                      if (mayFlow && tls.Security == "reality")
                        SetIfGiven(params, "flow", CoreFlow(entry.Client.Flow));
                      return "trojan://" + UrlEncode(entry.Client.Password);
                    });
}

std::vector<std::string> GenShadowsocksLink(const Entry& entry, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  LinkParams params = ShareNetworkParams(inbound);
  if (inbound.Network == "tcp" && FitsObfsPlugin(At(At(inbound.Stream, "tcpSettings"), "header")))
    useObfsPlugin(params);
  const std::string start = "ss://" + shadowsocksUserinfo(inbound.Settings, entry.Client.Password);
  return writeLinks(entry, names, params,
                    [&](const Endpoint&, const ClientTls&, LinkParams&) { return start; });
}

std::vector<std::string> GenVmessLink(const Entry& entry, Names& names) {
  const VmessMembers members = VmessNetworkMembers(*entry.Inbound);
  const ClientTls own = TlsOf(entry, RealityNames::Random);
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints) {
    const ClientTls tls = TlsAt(entry, endpoint, own);
    // VMess links have no place for REALITY's keys.
    if (tls.Security != "reality" && CarriesTransport(tls.Security, entry.Inbound->Network))
      links.push_back(buildVmessLink(entry, endpoint, tls, members, names));
  }
  return links;
}

}  // namespace subscription
