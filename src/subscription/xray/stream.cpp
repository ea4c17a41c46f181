#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "subscription/collect/client_side.h"
#include "subscription/xray/outbounds.h"

namespace subscription {
namespace {

// Leaves "allowInsecure" out: the core refuses a configuration that has it.
json::object tlsSettings(const ClientTls& tls) {
  json::object settings;
  if (tls.ServerName) settings["serverName"] = *tls.ServerName;
  if (tls.Fingerprint) settings["fingerprint"] = *tls.Fingerprint;
  SetIfGiven(settings, "alpn", tls.Alpn);
  SetIfGiven(settings, "cipherSuites", tls.CipherSuites);
  SetIfGiven(settings, "echConfigList", tls.EchConfigList);
  SetIfGiven(settings, "verifyPeerCertByName", tls.VerifyPeerCertByName);
  SetIfGiven(settings, "pinnedPeerCertSha256", Join(tls.Pins, ","));
  return settings;
}

json::object realitySettings(const ClientTls& tls) {
  return {{"show", false},
          {"serverName", tls.ServerName.value_or("")},
          {"fingerprint", tls.Fingerprint.value_or("")},
          {"publicKey", tls.PublicKey},
          {"shortId", tls.ShortId},
          {"spiderX", tls.SpiderX},
          {"mldsa65Verify", tls.Mldsa65Verify}};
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
  constexpr std::pair<std::string_view, std::string_view> otherNames[] = {{"", "tcpSettings"},
                                                                          {"tcp", "rawSettings"},
                                                                          {"raw", "tcpSettings"},
                                                                          {"mkcp", "kcpSettings"},
                                                                          {"websocket", "wsSettings"}};
  const auto copy = [&](std::string_view key) {
    if (const json::object* transport = FindObject(inbound.Stream, key))
      dropServerOnlyOptions((stream[key] = *transport).get_object());
  };
  copy(inbound.Network + "Settings");
  for (const auto& [network, key] : otherNames)
    if (network == inbound.Network) copy(key);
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
  copyTransport(inbound, stream);
  if (json::value masks = masksOf(inbound, globalMasks); masks.is_object())
    stream["finalmask"] = std::move(masks);
  return stream;
}

json::object EndpointStream(json::object stream, const Endpoint& endpoint, const ClientTls& tls) {
  SetIfGiven(stream, "security", tls.Security);
  if (tls.Security == "tls") stream["tlsSettings"] = tlsSettings(tls);
  if (tls.Security == "reality") stream["realitySettings"] = realitySettings(tls);
  ApplyHostStreamOverrides(endpoint, stream);
  if (json::value* masks = FindMember(stream, "finalmask"))
    *masks = WithLegacyFragmentRanges(std::move(*masks));
  return stream;
}

}  // namespace subscription
