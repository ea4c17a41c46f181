#include "model/protocols/mtproto.h"

#include <arpa/inet.h>

#include "base/encoding/encoding.h"
#include "base/random.h"
#include "base/text/text.h"

namespace {

constexpr std::size_t keyDigits = 32;

struct Secret {
  std::string Key;  // "" when it has none
  std::string Domain;
};

Secret parse(std::string_view text) {
  // A bare key may begin with the same letters as the two prefixes.
  if (text.size() >= 2 + keyDigits && (text.starts_with("ee") || text.starts_with("dd")))
    text.remove_prefix(2);
  const std::string_view key = text.substr(0, keyDigits);
  if (key.size() < keyDigits || !HexDecode(key)) return {};
  return {LowerAscii(key), HexDecode(text.substr(keyDigits)).value_or("")};
}

std::string format(const std::string& key, std::string_view domain) { return "ee" + key + HexEncode(domain); }

std::string newKey() { return HexEncode(RandomBytes(keyDigits / 2)); }

Result<void> checkServer(const MtprotoServer& server) {
  constexpr std::string_view preferences[] = {"", "prefer-ipv4", "prefer-ipv6", "only-ipv4", "only-ipv6"};
  constexpr std::int64_t most = 1'000'000'000;
  const auto checkRange = [](std::string_view name, std::int64_t value, std::int64_t last) -> Result<void> {
    if (value >= 0 && value <= last) return {};
    return FailAt({std::string(name)}, "invalid {} {}: must be 0..{}", name, value, last);
  };
  if (std::ranges::find(preferences, server.PreferIP) == std::end(preferences))
    return FailAt({"preferIp"}, "invalid preferIp {}", Quoted(server.PreferIP));
  const auto checkAddress = [](std::string_view name, const std::string& text, int family) -> Result<void> {
    in6_addr address{};
    if (text.empty() || inet_pton(family, text.c_str(), &address) == 1) return {};
    return FailAt({std::string(name), "format"}, "invalid {} {}: no such address", name, Quoted(text));
  };
  TRY(checkAddress("publicIpv4", server.PublicIPv4, AF_INET));
  TRY(checkAddress("publicIpv6", server.PublicIPv6, AF_INET6));
  TRY(checkRange("domainFronting port", server.DomainFronting.Port, 65'535));
  TRY(checkRange("throttleMaxConnections", server.ThrottleMaxConnections, most));
  return checkRange("pendingHandshakesMaxPerIp", server.PendingHandshakesMaxPerIP, most);
}

}  // namespace

std::span<const Field> MtprotoServer::Fronting::Fields() {
  static constexpr Field fields[] = {Key<&Fronting::IP>("ip"), Key<&Fronting::Port>("port"),
                                     Key<&Fronting::ProxyProtocol>("proxyProtocol")};
  return fields;
}

std::span<const Field> MtprotoServer::Fields() {
  using S = MtprotoServer;
  static constexpr Field fields[] = {
      Key<&S::Debug>("debug"),
      Key<&S::ProxyProtocolListener>("proxyProtocolListener"),
      Key<&S::PreferIP>("preferIp"),
      Nested<&S::DomainFronting>("domainFronting"),
      Key<&S::ThrottleMaxConnections>("throttleMaxConnections"),
      Key<&S::PendingHandshakesMaxPerIP>("pendingHandshakesMaxPerIp"),
      Key<&S::PublicIPv4>("publicIpv4"),
      Key<&S::PublicIPv6>("publicIpv6"),
      Key<&S::RouteThroughXray>("routeThroughXray"),
      Key<&S::RouteXrayPort>("routeXrayPort"),
  };
  return fields;
}

Result<MtprotoServer> MtprotoServerOf(const json::value& settings) {
  MtprotoServer server;
  Result<void> valid = Fail("the settings are no object");
  if (settings.is_object()) valid = ReadJson(MtprotoServer::Fields(), settings.get_object(), &server);
  server.PublicIPv4 = Trim(server.PublicIPv4);
  server.PublicIPv6 = Trim(server.PublicIPv6);
  if (valid) valid = checkServer(server);
  TRY(Wrap(std::move(valid), "mtproto: invalid settings"));
  return server;
}

bool IsFakeTLSSecret(std::string_view text) {
  const auto bytes = HexDecode(text);
  return bytes && bytes->size() > 1 + keyDigits / 2 && bytes->front() == '\xee';
}

std::string GenerateFakeTLSSecret(std::string_view domain) { return format(newKey(), domain); }

std::string WithFakeTlsDomain(std::string_view secret, std::string_view domain) {
  const std::string key = parse(secret).Key;
  return format(key.empty() ? newKey() : key, domain);
}

bool HealMtprotoClientSecrets(json::object& settings) {
  const std::string inboundDomain = Trim(FindText(settings, "fakeTlsDomain"));
  json::value* clients = settings.if_contains("clients");
  if (!clients || !clients->is_array()) return false;
  bool changed = false;
  for (json::value& client : clients->get_array()) {
    if (!client.is_object()) continue;
    const std::string_view stored = FindText(client, "secret");
    const Secret secret = parse(stored);
    const std::string domain = secret.Domain.empty() ? inboundDomain : secret.Domain;
    if (domain.empty()) continue;
    const std::string healed = format(secret.Key.empty() ? newKey() : secret.Key, domain);
    if (healed == stored) continue;
    client.get_object()["secret"] = healed;
    changed = true;
  }
  return changed;
}

bool StripMtprotoInboundSecret(json::object& settings) { return settings.erase("secret") > 0; }

bool StripMtprotoInboundAdTag(json::object& settings) { return settings.erase("adTag") > 0; }
