/*
 * Turns one JSON element of an inbound's external proxies into an Endpoint, member by member,
 * without failing on missing or mistyped data.
 */
#include "subscription/collect/endpoint.h"

#include "base/json/json_members.h"

namespace subscription {
namespace {

// A port given as text, such as "443", is no number and yields nullopt, so the endpoint has no
// port.
std::optional<std::int64_t> portOf(const json::object& element) {
  const json::value& port = At(element, "port");
  return port.is_number() ? std::optional(IntegerOf(port)) : std::nullopt;
}

}  // namespace

Endpoint ExternalProxyToEndpoint(const json::object& element) {
  const auto text = [&](std::string_view key) { return std::string(FindText(element, key)); };
  // Only a JSON true sets a flag; 1, the text "true" and a missing member all leave it false.
  const auto flag = [&](std::string_view key) { return At(element, key) == true; };
  // Designated initializers must keep the order in which Endpoint declares its members.
  return {
      .From = flag("isHost") ? Endpoint::Source::Host : Endpoint::Source::ExternalProxy,
      .Address = text("dest"),
      .Port = portOf(element),
      .Remark = text("remark"),
      .RemarkFinal = flag("remarkFinal"),
      .ServerDescription = text("serverDescription"),
      .ForceTls = text("forceTls"),
      .Sni = text("sni"),
      .Fingerprint = text("fingerprint"),
      .CipherSuites = text("cipherSuites"),
      .Alpn = TextsOf(At(element, "alpn")),
      .PinnedPeerCertSha256 = TextsOf(At(element, "pinnedPeerCertSha256")),
      .EchConfigList = text("echConfigList"),
      .VerifyPeerCertByName = text("verifyPeerCertByName"),
      .AllowInsecure = flag("allowInsecure"),
      .HostHeader = text("hostHeader"),
      .Path = text("path"),
      .SockoptParams = text("sockoptParams"),
      .MuxParams = text("muxParams"),
      .FinalMask = text("finalMask"),
      .VlessRoute = text("vlessRoute"),
      .MihomoIpVersion = text("mihomoIpVersion"),
      .MihomoX25519 = flag("mihomoX25519"),
  };
}

}  // namespace subscription
