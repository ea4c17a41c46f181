#include <set>

#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/mutex.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/protocols/tuic.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "subscription/collect/client_side.h"
#include "subscription/links/parameters.h"
#include "subscription/links/protocol_links.h"

namespace subscription {
namespace {

bool isComplete(const Endpoint& endpoint) {
  return endpoint.From == Endpoint::Source::Inbound || (!endpoint.Address.empty() && endpoint.Port);
}

std::string addressOf(const Endpoint& endpoint) {
  return JoinHostPort(endpoint.Address, endpoint.Port.value_or(0));
}

// Every fetch would repeat the warning. Like the log itself, the memory of it belongs to the process.
void warnOnce(const std::string& warning) {
  static Mutex mutex;
  static std::set<std::string> given;
  const LockGuard lock(mutex);
  if (given.insert(warning).second) logger::Warning("{}", warning);
}

std::vector<std::string> extraSalamanderKeys(const json::object& settings,
                                             const std::optional<PacketSize>& size) {
  std::vector<std::string> keys;
  for (const auto& member : settings)
    if (member.key() != "password" && !(size && member.key() == "packetSize"))
      keys.emplace_back(member.key());
  std::ranges::sort(keys);
  return keys;
}

void applyObfuscation(const InboundView& inbound, LinkParams& params) {
  const json::object* settings = FindSalamander(inbound.Stream);
  if (!settings) return;
  const auto size = ParseHysteriaPacketSize(FindText(*settings, "packetSize"));
  params["obfs"] = size ? "gecko" : "salamander";
  params["obfs-password"] = FindText(*settings, "password");
  if (size) {
    params["minPacketSize"] = std::to_string(size->Min);
    params["maxPacketSize"] = std::to_string(size->Max);
  }
  if (const auto extra = extraSalamanderKeys(*settings, size); !extra.empty())
    warnOnce(fmt::format(
        "SubService - inbound {}: salamander settings [{}] cannot be expressed in a hysteria2 URI; standard "
        "clients will fail the handshake",
        inbound.Row.Id, Join(extra, " ")));
}

LinkParams hysteriaParams(const InboundView& inbound) {
  LinkParams params{{"security", "tls"}};
  applyObfuscation(inbound, params);
  SetIfGiven(params, "mport", HysteriaHopPorts(inbound.Stream));
  return params;
}

// Hysteria's links have names of their own for the checks of a certificate.
void applyHysteriaTls(const ClientTls& tls, LinkParams& params) {
  ApplySecurityParams(tls, params);
  params.erase("cs");
  if (auto pins = params.extract("pcs")) {
    pins.key() = "pinSHA256";
    params.insert(std::move(pins));
  }
  if (AcceptsAny(tls)) params["insecure"] = "1";
}

}  // namespace

std::vector<std::string> GenHysteriaLink(const Entry& entry, Names& names) {
  const InboundView& inbound = *entry.Inbound;
  // Of all masks, a link can carry only Salamander.
  if (HasTwoSidedMask(At(inbound.Stream, "finalmask"), "udp", "salamander")) return {};
  const char* scheme = PositiveInteger(inbound.Settings, "version") == 1 ? "hysteria" : "hysteria2";
  const std::string start = fmt::format("{}://{}@", scheme, UrlEncode(entry.Client.Auth));
  const LinkParams common = hysteriaParams(inbound);
  const ClientTls own = TlsOf(entry, RealityNames::Random);
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints) {
    if (!isComplete(endpoint)) continue;
    LinkParams params = common;
    applyHysteriaTls(TlsAt(entry, endpoint, own), params);
    const std::string remark =
        WithServerDescription(names.EndpointRemark(entry, endpoint, "quic"), endpoint.ServerDescription);
    links.push_back(AppendQueryAndFragment(start + addressOf(endpoint), params, remark));
  }
  return links;
}

std::vector<std::string> GenTuicLink(const Entry& entry, Names& names) {
  const Client& client = entry.Client;
  const std::string uuid = LowerAscii(Trim(client.ID));
  const auto server = TuicServerOf(entry.Inbound->Settings);
  if (!server || uuid.empty() || client.Password.empty()) return {};
  const std::string start = fmt::format("tuic://{}:{}@", UrlEncode(uuid), UrlEncode(client.Password));
  const ClientTls own = TlsOf(entry, RealityNames::Random);
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints) {
    if (!isComplete(endpoint)) continue;
    const ClientTls tls = TlsAt(entry, endpoint, own);
    // A link has no place for pins, without which apps refuse a certificate that no authority vouches for.
    const bool acceptsAny = AcceptsAny(tls) || !tls.Pins.empty();
    LinkParams params{{"congestion_control", server->CongestionControl},
                      {"udp_relay_mode", server->UDPRelayMode},
                      {"alpn", Join(tls.Alpn, ",")},
                      {"allow_insecure", acceptsAny ? "1" : "0"}};
    SetIfGiven(params, "sni", tls.ServerName.value_or(""));
    links.push_back(AppendQueryAndFragment(start + addressOf(endpoint), params,
                                           names.EndpointRemark(entry, endpoint, "")));
  }
  return links;
}

}  // namespace subscription
