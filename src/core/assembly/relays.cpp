#include "core/assembly/relays.h"

#include <limits>
#include <set>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/assembly/inbounds.h"
#include "core/assembly/public_twins.h"
#include "core/config/egress_bridge.h"
#include "core/config/placeholder.h"
#include "model/clients/emails_of.h"
#include "model/protocols.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/tunnel_clients.h"
#include "servers/relay/socks.h"
#include "servers/tuic/users.h"

namespace core {
namespace {

RelayedInbound withoutClients(const Inbound& stored) {
  return {.Id = stored.Id, .Protocol = stored.Protocol, .Tag = stored.Tag};
}

// Returns nullopt if the inbound runs in the system's kernel, or has no clients yet.
std::optional<RelayedInbound> readAmneziaWG(const Inbound& stored) {
  const Result<json::value> settings = ParseJson(stored.Settings.Text);
  const auto server = settings ? AmneziaWGServerOf(*settings).value_or(std::nullopt) : std::nullopt;
  if (!server || server->KernelMode) return std::nullopt;
  const bool usesIPv6 = !OwnIPv6Interface(*server).empty();

  RelayedInbound inbound = withoutClients(stored);
  for (const json::value& client : Elements(*settings, "clients")) {
    const std::string email(FindText(client, "email"));
    inbound.Emails.push_back(email);
    if (email.empty() || !usesIPv6 || !IsAmneziaWGPeer(client)) continue;
    if (std::string address = FirstIPv6(TunnelAddressesOf(client)); !address.empty())
      inbound.OwnAddresses.push_back({email, std::move(address)});
  }
  if (std::ranges::none_of(inbound.Emails, servers::FitsSocksLogin)) return std::nullopt;
  return inbound;
}

Result<RelayedInbound> readTuic(const Inbound& stored) {
  const auto instance = TRY(servers::tuic::ConfiguredInstanceFromInbound(stored));
  TRY(servers::tuic::UserRegistry::ValidateClients(instance.Clients));
  RelayedInbound inbound = withoutClients(stored);
  inbound.Emails = EmailsOf(instance.Clients);
  return inbound;
}

Result<std::optional<RelayedInbound>> readInbound(const Inbound& stored) {
  if (!RelayPort(stored.Protocol, stored.Id)) return std::nullopt;
  if (stored.Protocol == "amneziawg") return readAmneziaWG(stored);
  if (stored.Protocol == "tuic") return TRY(readTuic(stored));
  RelayedInbound inbound = withoutClients(stored);
  const json::value settings = TRY(ParseJson(stored.Settings.Text));
  for (const json::value& client : Elements(settings, "clients"))
    inbound.Emails.emplace_back(FindText(client, "email"));
  return inbound;
}

}  // namespace

std::vector<RelayedInbound> ReadRelayedInbounds(std::span<const Inbound> inbounds) {
  std::vector<RelayedInbound> relayed;
  for (const Inbound& stored : inbounds) {
    auto inbound = readInbound(stored);
    if (logger::WarnIfFailed(inbound, "{}: skipping inbound {}: invalid settings or clients", stored.Protocol,
                             stored.Id))
      continue;
    if (*inbound) relayed.push_back(**std::move(inbound));
  }
  return relayed;
}

// It is a copy of level 0 with statistics disabled, under the highest free number. The core can't add a level
// while it runs. With one that is always there, the first inbound costs no restart.
Result<std::uint32_t> AddRelayLevel(json::value& policy) {
  json::object* section = SectionObject(policy);
  if (!section) return Fail("the section is not an object");
  json::object* levels = SectionObject((*section)["levels"]);
  if (!levels) return Fail("levels is not an object");
  for (const auto& level : *levels) {
    if (!ParseNumber<std::uint32_t>(level.key()))
      return Fail("levels: {} is no level number", Quoted(level.key()));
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
InboundConfig relay(const RelayedInbound& inbound, json::object settings) {
  return {.Listen = {loopback},
          .Port = RelayPort(inbound.Protocol, inbound.Id),
          .Protocol = "socks",
          .Settings = {SortedJson(std::move(settings))},
          .StreamSettings = {withoutPacing},
          .Tag = inbound.Tag,
          .Sniffing = {sniffing},
          .IsRelay = true,
          .InboundID = inbound.Id};
}

// TUIC inbounds that are named like the core's API aren't served at all; see runtime::TuicSync.
bool isTagTaken(const Draft& draft, const RelayedInbound& inbound) {
  const bool isNameOfApi = inbound.Tag == "api" || inbound.Tag == FindText(draft.API, "tag");
  return draft.HasInbound(inbound.Tag) || (isNameOfApi && inbound.Protocol == "tuic");
}

}  // namespace

Result<void> InjectRelays(Draft& draft, std::span<const RelayedInbound> inbounds, const std::string& password,
                          std::uint32_t level) {
  if (!inbounds.empty() && !draft.API.is_null() && !draft.API.is_object())
    return Fail("the api section is not an object");
  for (const RelayedInbound& inbound : inbounds) {
    if (isTagTaken(draft, inbound)) {
      LeaveOutInbounds(draft, {{inbound.Tag, TagIsTaken, inbound.Id}});
      continue;
    }
    draft.Inbounds.push_back(relay(inbound, relaySettings(sortedOnce(inbound.Emails), password, level)));
  }
  return {};
}

void InjectOwnIPv6Egress(Draft& draft, std::span<const RelayedInbound> inbounds) {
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
  for (const RelayedInbound& inbound : inbounds) {
    const auto relay = std::ranges::find(draft.Inbounds, inbound.Tag, &InboundConfig::Tag);
    if (relay == draft.Inbounds.end() || relay->Protocol != "socks") continue;
    for (const auto& [email, address] : inbound.OwnAddresses) {
      const std::string tag = fmt::format("amneziawg-v6-{}-{}", inbound.Id, email);
      if (!taken.insert(tag).second) {
        logger::Warning("amneziawg v6 egress: outbound tag [{}] already exists, skipping peer [{}]", tag,
                        email);
        continue;
      }
      outbounds->push_back({{"tag", tag},
                            {"protocol", "freedom"},
                            {"sendThrough", address},
                            {"settings", OnlyPublicAddresses()}});
      rules.push_back({{"type", "field"},
                       {"inboundTag", json::array{inbound.Tag}},
                       {"user", json::array{email}},
                       {"ip", json::array{"::/0"}},
                       {"outboundTag", tag}});
    }
  }
  if (!rules.empty()) PrependRules(*routing, std::move(rules));
}

}  // namespace core
