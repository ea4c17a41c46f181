#include "subscription/collect/endpoint.h"

#include "base/json/json_members.h"

namespace subscription {
namespace {

std::vector<std::string> nonEmptyTexts(const json::object& element, std::string_view key) {
  std::vector<std::string> texts;
  for (const json::value& item : Elements(element, key))
    if (item.is_string() && !item.get_string().empty()) texts.emplace_back(item.get_string());
  return texts;
}

std::optional<std::int64_t> portOf(const json::object& element) {
  const json::value* port = FindMember(element, "port");
  if (!port || !port->is_number()) return std::nullopt;
  return static_cast<std::int64_t>(std::clamp(port->to_number<double>(), -1e18, 1e18));
}

}  // namespace

Endpoint ExternalProxyToEndpoint(const json::object& element) {
  const auto text = [&](std::string_view key) { return std::string(FindText(element, key)); };
  const auto flag = [&](std::string_view key) {
    const json::value* member = FindMember(element, key);
    return member && *member == true;
  };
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
      .PinnedPeerCertSha256 = nonEmptyTexts(element, "pinnedPeerCertSha256"),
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
