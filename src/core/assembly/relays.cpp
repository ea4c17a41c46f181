#include "core/assembly/relays.h"

#include <charconv>
#include <limits>
#include <set>

#include "base/logger.h"
#include "base/text.h"
#include "core/config/egress_bridge.h"
#include "core/config/placeholder.h"
#include "model/ports.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/tunnel_clients.h"
#include "servers/relay/socks.h"
#include "servers/tuic/users.h"

namespace core {
namespace {

constexpr const char* loopback = R"("127.0.0.1")";
constexpr const char* sniffing =
    R"({"enabled":true,"destOverride":["http","tls","quic","fakedns"],"routeOnly":true})";

// Where BBR is the system's default, it would pace connections even on loopback; see net::AvoidPacing.
constexpr const char* withoutPacing = R"({"sockopt":{"tcpcongestion":"reno"}})";

// Returns the emails that can have an account, each once.
std::vector<std::string> sortedOnce(std::vector<std::string> emails) {
  std::erase_if(emails, std::not_fn(servers::FitsSocksLogin));
  std::ranges::sort(emails);
  emails.erase(std::ranges::unique(emails).begin(), emails.end());
  return emails;
}

json::object relaySettings(const std::vector<std::string>& emails, const std::string& password,
                           std::uint32_t level) {
  json::array accounts;
  for (const std::string& email : emails) accounts.push_back({{"user", email}, {"pass", password}});
  // Without any account, a SOCKS inbound is an open HTTP proxy.
  if (accounts.empty()) accounts.push_back({{"user", PlaceholderName}, {"pass", PlaceholderPassword()}});
  return {{"auth", "password"}, {"udp", true}, {"userLevel", level}, {"accounts", std::move(accounts)}};
}

// Relays are replaced behind shut gates, without a restart.
InboundConfig relay(std::int64_t inboundId, const std::string& tag, std::int64_t port,
                    json::object settings) {
  return {.Listen = {loopback},
          .Port = port,
          .Protocol = "socks",
          .Settings = {SortedJson(std::move(settings))},
          .StreamSettings = {withoutPacing},
          .Tag = tag,
          .Sniffing = {sniffing},
          .IsRelay = true,
          .RelayedInboundID = inboundId};
}

// AmneziaWG inbounds ----------------------------------------------------------------------------------------

std::optional<AmneziaWGInbound> readAmneziaWGInbound(const Inbound& stored) {
  const Result<json::value> settings = ParseJson(stored.Settings.Text);
  const auto server = settings ? AmneziaWGServerOf(*settings).value_or(std::nullopt) : std::nullopt;
  if (!server || server->KernelMode) return std::nullopt;
  const bool usesIPv6 = !OwnIPv6Interface(*server).empty();

  AmneziaWGInbound inbound{.Id = stored.Id, .Tag = stored.Tag};
  for (const json::value& client : Elements(*settings, "clients")) {
    const std::string email(FindText(client, "email"));
    inbound.Emails.push_back(email);
    if (email.empty() || !usesIPv6 || !IsAmneziaWGPeer(client)) continue;
    if (std::string address = FirstIPv6(TunnelAddressesOf(client)); !address.empty())
      inbound.OwnAddresses.push_back({email, std::move(address)});
  }
  inbound.Emails = sortedOnce(std::move(inbound.Emails));
  return inbound;
}

// The core blocks private addresses only for its own protocols, not for what comes through a relay.
json::object withoutPrivateAddresses() {
  const json::object block{{"action", "block"}, {"ip", json::array{"geoip:private"}}};
  return {{"finalRules", json::array{block, json::object{{"action", "allow"}}}}};
}

std::string amneziawgV6EgressTag(std::int64_t inboundId, const std::string& email) {
  return fmt::format("amneziawg-v6-{}-{}", inboundId, email);
}

// TUIC inbounds ---------------------------------------------------------------------------------------------

Result<TuicInbound> readTuicInbound(const Inbound& stored) {
  const auto instance = TRY(servers::tuic::ConfiguredInstanceFromInbound(stored));
  TRY(servers::tuic::UserRegistry::ValidateClients(instance.Clients));
  TuicInbound inbound{.Id = stored.Id, .Tag = stored.Tag};
  for (const auto& client : instance.Clients) inbound.Emails.push_back(client.Email);
  return inbound;
}

bool isLevelNumber(std::string_view text) {
  std::uint32_t number = 0;
  const char* end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, number);
  return read.ec == std::errc() && read.ptr == end;
}

}  // namespace

// It is a copy of level 0 with statistics disabled, under the highest free number. The core can't add a level
// while it runs. With one that is always there, the first inbound costs no restart.
Result<std::uint32_t> AddRelayLevel(json::value& policy) {
  json::object* section = SectionObject(policy);
  if (!section) return Fail("the section is not an object");
  json::object* levels = SectionObject((*section)["levels"]);
  if (!levels) return Fail("levels is not an object");
  for (const auto& level : *levels) {
    if (!isLevelNumber(level.key())) return Fail("levels: {} is no level number", Quoted(level.key()));
  }
  const json::value* first = levels->if_contains("0");
  json::value copy = first && !first->is_null() ? *first : json::object();
  if (!copy.is_object()) return Fail("levels.0 is not an object");
  for (const char* counter : {"statsUserUplink", "statsUserDownlink", "statsUserOnline"})
    copy.get_object()[counter] = false;

  for (std::uint32_t number = std::numeric_limits<std::uint32_t>::max(); number; --number)
    if (levels->emplace(std::to_string(number), copy).second) return number;
  return Fail("no free user policy level");
}

std::vector<AmneziaWGInbound> ReadAmneziaWGInbounds(std::span<const Inbound> inbounds) {
  std::vector<AmneziaWGInbound> read;
  for (const Inbound& inbound : inbounds)
    if (inbound.Protocol == "amneziawg")
      if (auto tunnel = readAmneziaWGInbound(inbound)) read.push_back(*std::move(tunnel));
  return read;
}

void InjectAmneziaWGRelays(Draft& draft, std::span<const AmneziaWGInbound> inbounds,
                           const std::string& password, std::uint32_t level) {
  for (const AmneziaWGInbound& inbound : inbounds) {
    if (draft.HasInbound(inbound.Tag))
      logger::Warning(
          "amneziawgnet socks: inbound tag [{}] already present in generated config, skipping its relay "
          "inbound",
          inbound.Tag);
    else if (!inbound.Emails.empty())
      draft.Inbounds.push_back(relay(inbound.Id, inbound.Tag, AmneziaWGRelayPort(inbound.Id),
                                     relaySettings(inbound.Emails, password, level)));
  }
}

void InjectOwnIPv6Egress(Draft& draft, std::span<const AmneziaWGInbound> inbounds) {
  if (std::ranges::all_of(inbounds, [](const auto& inbound) { return inbound.OwnAddresses.empty(); })) return;
  json::array* outbounds = SectionArray(draft.Outbounds);
  json::object* routing = SectionObject(draft.Routing);
  if (!outbounds || !routing) {
    logger::Warning("amneziawg v6 egress: {} section is unparsable, skipping injection",
                    outbounds ? "routing" : "outbounds");
    return;
  }
  std::set<std::string, std::less<>> taken;
  for (const json::value& outbound : *outbounds) taken.emplace(FindText(outbound, "tag"));

  json::array rules;
  for (const AmneziaWGInbound& inbound : inbounds) {
    const auto relay = std::ranges::find(draft.Inbounds, inbound.Tag, &InboundConfig::Tag);
    if (relay == draft.Inbounds.end() || relay->Protocol != "socks") continue;
    for (const auto& [email, address] : inbound.OwnAddresses) {
      const std::string tag = amneziawgV6EgressTag(inbound.Id, email);
      if (!taken.insert(tag).second) {
        logger::Warning("amneziawg v6 egress: outbound tag [{}] already exists, skipping peer [{}]", tag,
                        email);
        continue;
      }
      outbounds->push_back({{"tag", tag},
                            {"protocol", "freedom"},
                            {"sendThrough", address},
                            {"settings", withoutPrivateAddresses()}});
      rules.push_back({{"type", "field"},
                       {"inboundTag", json::array{inbound.Tag}},
                       {"user", json::array{email}},
                       {"ip", json::array{"::/0"}},
                       {"outboundTag", tag}});
    }
  }
  if (!rules.empty()) PrependRules(*routing, std::move(rules));
}

std::vector<TuicInbound> ReadTuicInbounds(std::span<const Inbound> inbounds) {
  std::vector<TuicInbound> read;
  for (const Inbound& inbound : inbounds) {
    if (inbound.Protocol != "tuic") continue;
    if (auto tuic = readTuicInbound(inbound)) read.push_back(*std::move(tuic));
    else
      logger::Warning("tuic: skipping inbound {}: invalid settings or clients: {}", inbound.Id,
                      tuic.error().Text);
  }
  return read;
}

Result<void> InjectTuicRelay(Draft& draft, std::span<const TuicInbound> inbounds, const std::string& password,
                             std::uint32_t level) {
  if (!inbounds.empty() && !draft.API.is_null() && !draft.API.is_object())
    return Fail("the api section is not an object");
  for (const TuicInbound& inbound : inbounds) {
    if (inbound.Tag == "api" || inbound.Tag == FindText(draft.API, "tag") || draft.HasInbound(inbound.Tag)) {
      logger::Warning("tuic: skipping inbound {}: relay tag conflicts with another inbound", inbound.Id);
      continue;
    }
    draft.Inbounds.push_back(relay(inbound.Id, inbound.Tag, TuicRelayPort(inbound.Id),
                                   relaySettings(sortedOnce(inbound.Emails), password, level)));
  }
  return {};
}

bool IsAmneziaWGOutbound(const json::value& outbound) {
  return EqualIgnoringCase(FindText(outbound, "protocol"), "amneziawg");
}

Result<json::value> BuildSocksBridge(const json::value& outbound, const ProtocolServers& servers) {
  const std::string tag(FindText(outbound, "tag"));
  if (tag.empty()) return Fail("cannot bridge: tag must be a non-empty string");
  json::value bridge = outbound;
  bridge.get_object()["protocol"] = "socks";
  bridge.get_object()["settings"] = {{"address", "127.0.0.1"},
                                     {"port", servers.AmneziaWGEgressPort()},
                                     {"user", tag},
                                     {"pass", servers.AmneziaWGPassword}};
  return bridge;
}

Result<void> TransformAmneziaWGOutbounds(json::value& outbounds, const ProtocolServers& servers) {
  if (outbounds.is_null()) return {};
  if (!outbounds.is_array()) return Fail("outbounds is not an array");
  int position = 0;
  for (json::value& outbound : outbounds.get_array()) {
    const int at = position++;
    if (!IsAmneziaWGOutbound(outbound)) continue;
    const json::value* tag = FindMember(outbound, "tag");
    if (tag && !tag->is_null() && !tag->is_string())
      return Fail("amneziawg outbound {}: unreadable tag: not a text", at);
    Result<json::value> bridge = BuildSocksBridge(outbound, servers);
    if (!bridge)
      return Wrap(std::move(bridge).error(), "amneziawg outbound {} ({})", at,
                  Quoted(FindText(outbound, "tag")));
    outbound = *std::move(bridge);
  }
  return {};
}

}  // namespace core
