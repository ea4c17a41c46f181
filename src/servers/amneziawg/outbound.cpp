#include "servers/amneziawg/outbound.h"

#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/tunnel_addresses.h"
#include "net/wireguard/config.h"
#include "servers/amneziawg/device_text.h"

namespace servers::amneziawg {
namespace {

constexpr std::uint16_t dnsPort = 53;
constexpr const char* noPrefix = "no address with a prefix length";

Result<OutboundInstance> readSettings(const std::string& tag, const json::object& settings) {
  OutboundInstance instance;
  TRY(ReadJson(OutboundInstance::Fields(), settings, &instance));
  TRY(ReadJson(Obfuscation31::Fields(), settings, &instance.Obfuscation));
  NormalizeObfuscation(instance.Obfuscation);
  instance.Tag = tag;
  return instance;
}

Result<void> checkDNSServer(const std::string& text) {
  if (text.empty()) return {};
  TRY(ValidateConfigValue("dns", text));
  if (net::Ip::Parse(text) || net::Endpoint::Parse(text)) return {};
  return Fail("must be an IP address or IP:port");
}

Result<void> checkEndpoint(const std::string& endpoint) {
  if (endpoint.empty()) return Fail("endpoint is required");
  TRY(ValidateConfigValue("endpoint", endpoint));
  const std::size_t colon = endpoint.rfind(':');
  std::string host = endpoint.substr(0, colon);
  const bool isBracketed = host.starts_with('[') && host.ends_with(']');
  if (colon == endpoint.npos || host.contains(':') != isBracketed)
    return Fail("invalid endpoint {}: must be host:port", Quoted(endpoint));
  const auto port = ParseInteger(endpoint.substr(colon + 1));
  if (!port || *port < 1 || *port > 65535) return Fail("invalid endpoint {}: bad port", Quoted(endpoint));
  if (Trim(host).empty()) return Fail("invalid endpoint {}: empty host", Quoted(endpoint));
  return {};
}

Result<void> checkKey(std::string_view name, const std::string& key) {
  if (Trim(key).empty()) return Fail("{} is required", name);
  return Wrap(KeyToHex(key), "invalid {}", name);
}

Result<void> checkPeer(const OutboundPeer& peer) {
  TRY(checkKey("publicKey", peer.PublicKey));
  if (!peer.PresharedKey.empty()) TRY(checkKey("presharedKey", peer.PresharedKey));
  TRY(checkEndpoint(peer.Endpoint));
  if (peer.AllowedIPs.empty()) return Fail("at least one allowedIPs entry is required");
  for (const std::string& entry : peer.AllowedIPs)
    if (!IsPrefix(entry)) return Fail("invalid allowedIP {}: {}", Quoted(entry), noPrefix);
  return {};
}

// The device itself has the last word. Its endpoints are names that can't be resolved now.
Result<void> tryDevice(const OutboundInstance& instance) {
  if (instance.MTU > 0) TRY(ValidateMTU(instance.MTU));
  const auto anywhere = [](std::string_view) -> Result<net::Endpoint> { return net::Endpoint(); };
  return net::wireguard::ParseConfig(TRY(DeviceTextOf(instance)), anywhere);
}

Result<void> check(const OutboundInstance& instance) {
  if (instance.Address.empty()) return Fail("at least one tunnel address is required");
  for (const std::string& address : instance.Address)
    if (!IsPrefix(address)) return Fail("invalid tunnel address {}: {}", Quoted(address), noPrefix);
  TRY(Wrap(checkDNSServer(instance.DNS), "invalid dns"));
  TRY(checkKey("privateKey", instance.PrivateKey));
  const Obfuscation31& obfuscation = instance.Obfuscation;
  TRY(ValidateObfuscation(obfuscation));
  for (int number = 1; const std::string* chain :
                       {&obfuscation.I1, &obfuscation.I2, &obfuscation.I3, &obfuscation.I4, &obfuscation.I5})
    TRY(ValidateConfigValue(fmt::format("i{}", number++), *chain));
  if (instance.Peers.empty()) return Fail("at least one peer is required");
  for (std::size_t i = 0; i < instance.Peers.size(); ++i)
    TRY(Wrap(checkPeer(instance.Peers[i]), "peer {}", i));
  return tryDevice(instance);
}

}  // namespace

std::span<const Field> OutboundPeer::Fields() {
  static constexpr Field fields[] = {
      Key<&OutboundPeer::PublicKey>("publicKey"),   Key<&OutboundPeer::PresharedKey>("presharedKey"),
      Key<&OutboundPeer::AllowedIPs>("allowedIPs"), Key<&OutboundPeer::Endpoint>("endpoint"),
      Key<&OutboundPeer::KeepAlive>("keepAlive"),
  };
  return fields;
}

std::span<const Field> OutboundInstance::Fields() {
  static constexpr Field fields[] = {
      Key<&OutboundInstance::MTU>("mtu"),         Key<&OutboundInstance::PrivateKey>("secretKey"),
      Key<&OutboundInstance::Address>("address"), Key<&OutboundInstance::ListenPort>("listenPort"),
      Key<&OutboundInstance::DNS>("dns"),         Nested<&OutboundInstance::Peers>("peers"),
  };
  return fields;
}

std::optional<OutboundInstance> InstanceFromOutbound(const std::string& tag, const json::value& outbound) {
  const json::object* settings = FindObject(outbound, "settings");
  if (!settings) return std::nullopt;
  auto instance = readSettings(tag, *settings);
  if (!instance) return std::nullopt;
  instance->DNS = NormalizeDNSServer(instance->DNS);
  std::erase_if(instance->Peers, [](const OutboundPeer& peer) {
    return peer.PublicKey.empty() || peer.AllowedIPs.empty() || peer.Endpoint.empty();
  });
  for (OutboundPeer& peer : instance->Peers)
    for (std::string& entry : peer.AllowedIPs)
      if (entry = Trim(entry); !IsPrefix(entry)) return std::nullopt;
  if (instance->Address.empty() || instance->Peers.empty()) return std::nullopt;
  return *std::move(instance);
}

Result<void> ValidateAmneziaWGOutbound(const std::string& tag, const json::value& outbound) {
  if (Trim(tag).empty()) return Fail("amneziawg outbound: tag must be a non-empty string");
  const json::value* settings = FindMember(outbound, "settings");
  if (!settings || settings->is_null())
    return Fail("amneziawg outbound {}: missing settings block", Quoted(tag));
  if (!settings->is_object())
    return Fail("amneziawg outbound {}: invalid settings: not an object", Quoted(tag));
  const auto instance = readSettings(tag, settings->get_object());
  if (!instance)
    return Fail("amneziawg outbound {}: invalid settings: {}", Quoted(tag), instance.error().Text);
  return Wrap(check(*instance), "amneziawg outbound {}", Quoted(tag));
}

Result<std::string> DeviceTextOf(const OutboundInstance& outbound) {
  auto privateKey = TRY(Wrap(KeyToHex(outbound.PrivateKey), "invalid private key"));
  const std::int64_t port = std::max<std::int64_t>(outbound.ListenPort, 0);
  std::string text = TRY(DeviceLines(privateKey, port, outbound.Obfuscation));
  for (const OutboundPeer& peer : outbound.Peers) {
    const auto publicKey =
        TRY(Wrap(KeyToHex(peer.PublicKey), "peer {}: invalid public key", Quoted(peer.Endpoint)));
    const auto presharedKey =
        TRY(Wrap(KeyToHex(peer.PresharedKey), "peer {}: invalid preshared key", Quoted(peer.Endpoint)));
    text += fmt::format("public_key={}\n", publicKey);
    if (!presharedKey.empty()) text += fmt::format("preshared_key={}\n", presharedKey);
    text += fmt::format("endpoint={}\n", peer.Endpoint);
    if (peer.KeepAlive > 0) text += fmt::format("persistent_keepalive_interval={}\n", peer.KeepAlive);
    for (const std::string& prefix : peer.AllowedIPs) text += fmt::format("allowed_ip={}\n", prefix);
  }
  return text;
}

std::string NormalizeDNSServer(std::string_view text) {
  const std::string trimmed = Trim(text);
  if (const auto address = net::Ip::Parse(trimmed)) return net::Endpoint{*address, dnsPort}.Text();
  if (const auto server = net::Endpoint::Parse(trimmed)) return server->Text();
  return trimmed;
}

}  // namespace servers::amneziawg
