#include "base/json/json_members.h"
#include "model/stream/client_values.h"
#include "subscription/links/parameters.h"

namespace subscription {
namespace {

void applyPathAndHost(const json::value& settings, LinkParams& params) {
  params["path"] = FindText(settings, "path");
  params["host"] = TransportHost(settings);
}

const json::value& tcpHeader(const json::value& stream) { return At(At(stream, "tcpSettings"), "header"); }

// Returns whether the TCP stream is disguised as HTTP.
bool applyHttpHeader(const json::value& header, LinkParams& params) {
  if (FindText(header, "type") != "http") return false;
  const json::value& request = At(header, "request");
  if (const auto paths = Elements(request, "path"); !paths.empty()) params["path"] = TextOf(&paths[0]);
  const std::string_view host = SearchHost(FindMember(At(header, "response"), "headers"));
  params["host"] = host.empty() ? SearchHost(FindMember(request, "headers")) : host;
  return true;
}

// Returns the options that have no parameter of their own.
json::object applyXhttp(const json::value& settings, LinkParams& params) {
  applyPathAndHost(settings, params);
  if (At(settings, "mode").is_string()) params["mode"] = FindText(settings, "mode");
  SetIfGiven(params, "x_padding_bytes", FindText(settings, "xPaddingBytes"));
  return settings.is_object() ? BuildXhttpExtra(settings.get_object()) : json::object();
}

// Empty and 0 mean "not set".
struct KcpShareFields {
  std::string_view HeaderType;
  std::string_view Seed;
  std::int64_t Mtu = 0;
  std::int64_t Tti = 0;
};

// Header and seed are masks nowadays. Older apps still expect them as parameters.
KcpShareFields extractKcpShareFields(const json::value& stream) {
  constexpr std::string_view sameInLinks[] = {"dns", "dtls", "srtp", "utp", "wireguard"};
  const json::value& settings = At(stream, "kcpSettings");
  KcpShareFields fields{FindText(At(settings, "header"), "type"), FindText(settings, "seed"),
                        PositiveInteger(settings, "mtu"), PositiveInteger(settings, "tti")};
  if (fields.HeaderType == "none") fields.HeaderType = {};
  for (const json::value& mask : Elements(At(stream, "finalmask"), "udp")) {
    if (FindText(mask, "type") != "mkcp-legacy") continue;
    const std::string_view header = FindText(At(mask, "settings"), "header");
    if (header.empty()) fields.Seed = FindText(At(mask, "settings"), "value");
    else if (header == "wechat") fields.HeaderType = "wechat-video";
    else if (std::ranges::count(sameInLinks, header)) fields.HeaderType = header;
  }
  return fields;
}

void applyKcpShareParams(const json::value& stream, LinkParams& params) {
  const KcpShareFields fields = extractKcpShareFields(stream);
  SetIfGiven(params, "headerType", fields.HeaderType);
  SetIfGiven(params, "seed", fields.Seed);
  if (fields.Mtu) params["mtu"] = std::to_string(fields.Mtu);
  if (fields.Tti) params["tti"] = std::to_string(fields.Tti);
}

void applyKcpShareObj(const json::value& stream, VmessMembers& members) {
  const KcpShareFields fields = extractKcpShareFields(stream);
  SetIfGiven(members.Texts, "type", fields.HeaderType);
  SetIfGiven(members.Texts, "path", fields.Seed);
  if (fields.Mtu) members.Others["mtu"] = fields.Mtu;
  if (fields.Tti) members.Others["tti"] = fields.Tti;
}

// The two forms of links have different names for the service and the mode.
void applyGrpc(const json::value& stream, std::string_view service, std::string_view mode,
               LinkParams& params) {
  const json::value& settings = At(stream, "grpcSettings");
  params[service] = FindText(settings, "serviceName");
  params["authority"] = FindText(settings, "authority");
  if (At(settings, "multiMode") == true) params[mode] = "multi";
}

}  // namespace

LinkParams ShareNetworkParams(const InboundView& inbound) {
  const json::value& stream = inbound.Stream;
  const std::string& network = inbound.Network;
  LinkParams params{{"type", network}};
  if (network == "ws" || network == "httpupgrade") {
    applyPathAndHost(At(stream, network + "Settings"), params);
  } else if (network == "tcp") {
    if (applyHttpHeader(tcpHeader(stream), params)) params["headerType"] = "http";
  } else if (network == "grpc") {
    applyGrpc(stream, "serviceName", "mode", params);
  } else if (network == "xhttp" && FindObject(stream, "xhttpSettings")) {
    if (json::object extra = applyXhttp(At(stream, "xhttpSettings"), params); !extra.empty())
      params["extra"] = SortedJson(std::move(extra));
  } else if (network == "kcp") {
    applyKcpShareParams(stream, params);
  }
  ApplyFinalMaskParams(stream, params);
  return params;
}

VmessMembers VmessNetworkMembers(const InboundView& inbound) {
  const json::value& stream = inbound.Stream;
  const std::string& network = inbound.Network;
  VmessMembers members{.Texts = {{"net", network}, {"type", "none"}}};
  if (network == "ws" || network == "httpupgrade") {
    applyPathAndHost(At(stream, network + "Settings"), members.Texts);
  } else if (network == "tcp") {
    members.Texts["type"] = FindText(tcpHeader(stream), "type");
    applyHttpHeader(tcpHeader(stream), members.Texts);
  } else if (network == "grpc") {
    applyGrpc(stream, "path", "type", members.Texts);
  } else if (network == "xhttp") {
    members.Others = applyXhttp(At(stream, "xhttpSettings"), members.Texts);
  } else if (network == "kcp") {
    applyKcpShareObj(stream, members);
  }
  ApplyFinalMaskParams(stream, members.Texts);
  return members;
}

}  // namespace subscription
