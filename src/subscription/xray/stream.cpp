#include "subscription/xray/stream.h"

#include "base/json_members.h"
#include "base/random.h"
#include "base/text.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "subscription/collect/account.h"
#include "subscription/collect/overrides.h"

namespace subscription {
namespace {

std::string_view anyText(std::span<const json::value> list) {
  return list.empty() ? "" : TextOf(&list[RandomBelow(std::ssize(list))]);
}

// "allowInsecure" is not among them: the core refuses a configuration that has it.
void putClientTLSVerification(json::object& tls, const json::value& settings) {
  SetIfGiven(tls, "echConfigList", FindText(settings, "echConfigList"));
  SetIfGiven(tls, "verifyPeerCertByName", VerifyPeerCertByNameValue(&settings));
  SetIfGiven(tls, "pinnedPeerCertSha256", Join(PinnedSha256List(&settings), ","));
}

json::object tlsData(const json::value& server) {
  json::object tls{{"serverName", At(server, "serverName")}, {"alpn", At(server, "alpn")}};
  const json::value& forClients = At(server, "settings");
  if (const json::value& fingerprint = At(forClients, "fingerprint"); fingerprint.is_string())
    tls["fingerprint"] = fingerprint;
  SetIfGiven(tls, "cipherSuites", FindText(server, "cipherSuites"));
  putClientTLSVerification(tls, forClients);
  return tls;
}

json::object realityData(const json::value& server, const Client& client) {
  const json::value& forClients = At(server, "settings");
  return {
      {"show", false},
      {"publicKey", At(forClients, "publicKey")},
      {"fingerprint", At(forClients, "fingerprint")},
      {"mldsa65Verify", At(forClients, "mldsa65Verify")},
      {"spiderX", DeriveSpiderX(FindText(forClients, "spiderX"), SubKey(client))},
      {"shortId", anyText(Elements(server, "shortIds"))},
      {"serverName", anyText(Elements(server, "serverNames"))},
  };
}

void dropServerOnlyOptions(json::object& transport) {
  for (const char* key : {"acceptProxyProtocol", "noSSEHeader", "scMaxBufferedPosts", "scStreamUpServerSecs",
                          "serverMaxHeaderBytes"})
    transport.erase(key);
  for (const char* key : {"scMaxEachPostBytes", "scMinPostsIntervalMs"})
    if (const std::string_view value = FindText(transport, key); value.empty() || IsXhttpDefault(key, value))
      transport.erase(key);
}

// Only the transport in use: the settings of others may be left over, with credentials in them.
void copyTransport(const InboundView& inbound, json::object& stream) {
  constexpr std::pair<std::string_view, std::string_view> members[] = {
      {"", "tcpSettings"},         {"tcp", "tcpSettings"},
      {"tcp", "rawSettings"},      {"raw", "tcpSettings"},
      {"raw", "rawSettings"},      {"kcp", "kcpSettings"},
      {"mkcp", "kcpSettings"},     {"ws", "wsSettings"},
      {"websocket", "wsSettings"}, {"httpupgrade", "httpupgradeSettings"},
      {"xhttp", "xhttpSettings"},  {"splithttp", "splithttpSettings"},
      {"grpc", "grpcSettings"},    {"xdrive", "xdriveSettings"},
  };
  for (const auto& [network, key] : members)
    if (const json::object* transport = FindObject(inbound.Stream, key);
        transport && network == inbound.Network)
      dropServerOnlyOptions((stream[key] = *transport).get_object());
  for (const std::string_view network : {"tcp", "ws", "httpupgrade", "xhttp"})
    if (network == inbound.Network) stream.emplace(inbound.Network + "Settings", nullptr);
}

// The inbound's own port hopping wins over the global one.
json::value masksOf(const InboundView& inbound, const json::object& global) {
  const json::value& masks = At(inbound.Stream, "finalmask");
  if (global.empty()) return masks;
  const bool hops = !HysteriaHopPorts(inbound.Stream).empty();
  json::object merged = MergeFinalMask(masks, hops ? WithoutUDPHop(global).as_object() : global);
  return merged.empty() ? masks : std::move(merged);
}

}  // namespace

json::object ClientStream(const Entry& entry, const json::object& globalMasks) {
  const InboundView& inbound = *entry.Inbound;
  json::object stream;
  SetIfGiven(stream, "network", inbound.Network);
  SetIfGiven(stream, "security", inbound.Security);
  if (inbound.Security == "tls" && FindObject(inbound.Stream, "tlsSettings"))
    stream["tlsSettings"] = tlsData(inbound.Stream.at("tlsSettings"));
  if (inbound.Security == "reality" && FindObject(inbound.Stream, "realitySettings"))
    stream["realitySettings"] = realityData(inbound.Stream.at("realitySettings"), entry.Client);
  copyTransport(inbound, stream);
  if (json::value masks = masksOf(inbound, globalMasks); masks.is_object())
    stream["finalmask"] = std::move(masks);
  return stream;
}

json::object EndpointStream(json::object stream, const Endpoint& endpoint) {
  ApplyForceTls(endpoint, stream);
  ApplyExternalProxyTLSToStream(endpoint, stream);
  ApplyHostStreamOverrides(endpoint, stream);
  if (json::object* tls = FindObject(stream, "tlsSettings")) {
    const json::value verification = std::move((*tls)["settings"]);
    tls->erase("settings");
    putClientTLSVerification(*tls, verification);
    // The core ignores cipher suites under any other fingerprint.
    if (!FindText(*tls, "cipherSuites").empty() && FindText(*tls, "fingerprint").empty())
      (*tls)["fingerprint"] = "unsafe";
  }
  if (json::value* masks = FindMember(stream, "finalmask"))
    *masks = WithLegacyFragmentRanges(std::move(*masks));
  return stream;
}

}  // namespace subscription
