#include "core/assembly/relays.h"

#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "core/assembly/inbounds.h"
#include "core/config/egress_bridge.h"
#include "core/config/own_outbounds.h"
#include "model/protocols.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/tunnel_clients.h"
#include "servers/relay/vless.h"

namespace core {
namespace {

constexpr std::int64_t relayLevel = 4294967295;  // the highest, which nobody else uses

constexpr const char* loopback = R"("127.0.0.1")";
constexpr const char* sniffing =
    R"({"enabled":true,"destOverride":["http","tls","quic","fakedns"],"routeOnly":true})";

// Where BBR is the system's default, it would pace connections even on loopback; see net::AvoidPacing.
constexpr const char* withoutPacing = R"({"sockopt":{"tcpcongestion":"reno"}})";

// Returns nullopt for an inbound that runs in the system's kernel, or not at all.
std::optional<AmneziaWGServer> tunnelInUserSpace(const json::value& settings) {
  auto server = AmneziaWGServerOf(settings).value_or(std::nullopt);
  return server && !server->KernelMode ? std::move(server) : std::nullopt;
}

// It is a copy of level 0 with statistics disabled. The core can't add a level while it runs. With one that
// is always there, the first inbound costs no restart.
Result<void> addLevel(json::value& policy) {
  json::object* section = SectionObject(policy);
  if (!section) return Fail("relays: policy: the section is not an object");
  json::object* levels = SectionObject((*section)["levels"]);
  if (!levels) return Fail("relays: policy: levels is not an object");
  const json::object* first = FindObject(*levels, "0");
  json::object level = first ? *first : json::object();
  for (const char* counter : {"statsUserUplink", "statsUserDownlink", "statsUserOnline"})
    level[counter] = false;
  (*levels)[std::to_string(relayLevel)] = std::move(level);
  return {};
}

// TUIC inbounds that are named like the core's API aren't served at all; see runtime::TuicSync.
bool isTagTaken(const Draft& draft, const Inbound& inbound) {
  const bool isNameOfApi = inbound.Tag == "api" || inbound.Tag == OperatorsTag(FindText(draft.API, "tag"));
  return draft.HasInbound(inbound.Tag) || (isNameOfApi && inbound.Protocol == "tuic");
}

json::array clientsOf(const Inbound& inbound, const store::CoreData& data, const std::string& secret) {
  json::array clients;
  const auto all = data.Clients.find(inbound.Id);
  if (all == data.Clients.end()) return clients;
  for (const store::CoreClient& client : all->second) {
    if (client.UsedUp || !client.Enable || client.Email.empty()) continue;
    const auto row = data.TrafficRows.find(client.Email);
    clients.push_back(RelayedClient(secret, row == data.TrafficRows.end() ? 0 : row->second, client.Email));
  }
  return clients;
}

}  // namespace

bool NeedsRelay(const Inbound& inbound) {
  if (!RelayPort(inbound.Protocol, inbound.Id)) return false;
  return inbound.Protocol != "amneziawg" ||
         tunnelInUserSpace(ParseJson(inbound.Settings.Text).value_or(nullptr));
}

json::object RelayedClient(const std::string& secret, std::int64_t row, const std::string& email) {
  return {{"email", email}, {"id", HexEncode(servers::RelayId(secret, row, email))}, {"level", relayLevel}};
}

Result<void> InjectRelays(Draft& draft, const store::CoreData& data, const std::string& secret) {
  const Result<void> level = addLevel(draft.Policy);
  for (const Inbound& inbound : data.Inbounds) {
    if (!NeedsRelay(inbound)) continue;
    TRY(level);
    if (isTagTaken(draft, inbound)) {
      LeaveOutInbounds(draft, {{inbound.Tag, TagIsTaken, inbound.Id}});
      continue;
    }
    json::object settings{{"clients", clientsOf(inbound, data, secret)}, {"decryption", "none"}};
    draft.Inbounds.push_back({.Listen = {loopback},
                              .Port = RelayPort(inbound.Protocol, inbound.Id),
                              .Protocol = "vless",
                              .Settings = {SortedJson(std::move(settings))},
                              .StreamSettings = {withoutPacing},
                              .Tag = inbound.Tag,
                              .Sniffing = {sniffing},
                              .IsRelay = true,
                              .InboundID = inbound.Id});
  }
  return {};
}

std::vector<OwnAddress> OwnAddressesOf(const Inbound& inbound) {
  std::vector<OwnAddress> addresses;
  if (inbound.Protocol != "amneziawg") return addresses;
  const json::value settings = ParseJson(inbound.Settings.Text).value_or(nullptr);
  const auto server = tunnelInUserSpace(settings);
  if (!server || OwnIPv6Interface(*server).empty()) return addresses;
  for (const json::value& client : Elements(settings, "clients")) {
    std::string email(FindText(client, "email"));
    if (email.empty() || !IsAmneziaWGPeer(client)) continue;
    if (std::string address = FirstIPv6(TunnelAddressesOf(client)); !address.empty())
      addresses.push_back({std::move(email), std::move(address)});
  }
  return addresses;
}

void InjectOwnIPv6Egress(Draft& draft, std::span<const Inbound> inbounds) {
  if (std::ranges::all_of(inbounds, [](auto& inbound) { return OwnAddressesOf(inbound).empty(); })) return;
  json::array* outbounds = SectionArray(draft.Outbounds);
  json::object* routing = SectionObject(draft.Routing);
  if (!outbounds || !routing) {
    logger::Warning("amneziawg v6 egress: {} section is unparsable, skipping injection",
                    outbounds ? "routing" : "outbounds");
    return;
  }
  json::array rules;
  for (const Inbound& inbound : inbounds) {
    const auto relay = std::ranges::find(draft.Inbounds, inbound.Tag, &InboundConfig::Tag);
    if (relay == draft.Inbounds.end() || !relay->IsRelay) continue;
    for (const auto& [email, address] : OwnAddressesOf(inbound)) {
      const std::string tag = OwnTagOf(fmt::format("amneziawg-v6-{}-{}", inbound.Id, email));
      // The core blocks private addresses here by itself. With lists of them for each of some hundred
      // clients, it would take minutes to start.
      outbounds->push_back({{"tag", tag}, {"protocol", "freedom"}, {"sendThrough", address}});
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
