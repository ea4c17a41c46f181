#include "core/circles/outbound_circles.h"

#include <map>

#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/pattern.h"
#include "base/text/text.h"
#include "core/config/conditions.h"
#include "core/config/outbounds.h"

namespace core {
namespace {

// Where connections arrive that have left by an outbound.
struct Arrival {
  const OwnInbound* Inbound;
  std::string Client;  // "" if the inbound knows none
};

// Clients --------------------------------------------------------------------------------------------------

constexpr std::string_view credentialKeys[] = {"id", "password", "pass", "auth"};

void collectCredentials(const json::value& value, std::vector<std::string>& credentials) {
  for (const std::string_view key : credentialKeys)
    if (const std::string_view text = FindText(value, key); !text.empty())
      // Shadowsocks 2022 puts the server's key in front.
      credentials.emplace_back(text.substr(text.rfind(':') + 1));
  if (const auto key = PublicKeyFromPrivate(FindText(value, "secretKey"))) credentials.push_back(*key);
  for (const char* list : {"vnext", "servers", "users"})
    for (const json::value& element : Elements(value, list)) collectCredentials(element, credentials);
}

bool isSpokenBy(std::string_view protocol, const OwnInbound& inbound) {
  return EqualIgnoringCase(protocol, inbound.Protocol) ||
         (inbound.Protocol == "mixed" &&
          (EqualIgnoringCase(protocol, "socks") || EqualIgnoringCase(protocol, "http")));
}

// Returns the client as whom the inbound lets the outbound in, or nullopt if it doesn't.
std::optional<std::string> clientOf(const json::value& outbound, const OwnInbound& inbound) {
  if (!isSpokenBy(FindText(outbound, "protocol"), inbound)) return std::nullopt;
  std::vector<std::string> credentials;
  collectCredentials(At(outbound, "settings"), credentials);
  if (const json::value& stream = At(outbound, "streamSettings"); stream.is_object())
    collectCredentials(At(stream, "hysteriaSettings"), credentials);
  const auto isHere = [&](const std::string& one) { return inbound.Settings.contains(one); };
  if (std::ranges::none_of(credentials, isHere)) return std::nullopt;

  const json::value settings = ParseJson(inbound.Settings).value_or(nullptr);
  for (const char* list : {"clients", "accounts"})
    for (const json::value& client : Elements(settings, list))
      for (const std::string_view key : {"id", "password", "pass", "auth", "publicKey"})
        if (std::ranges::count(credentials, FindText(client, key)))
          return std::string(FindText(client, list == std::string_view("clients") ? "email" : "user"));
  return "";
}

// Rules ----------------------------------------------------------------------------------------------------

bool names(const json::value& list, const std::string& name) {
  constexpr std::string_view pattern = "regexp:";
  return std::ranges::any_of(TextsOf(list), [&](const std::string& one) {
    if (!one.starts_with(pattern)) return one == name;
    const auto compiled = Pattern::Compile(one.substr(pattern.size()));
    return compiled && compiled->FoundIn(name);
  });
}

// Whether the rule may take connections of the client, depending on where they go.
bool mayTake(const json::value& rule, const Arrival& from) {
  const json::value& inbounds = At(rule, "inboundTag");
  const json::value& users = At(rule, "user");
  return At(rule, "enabled") != false && (inbounds.is_null() || names(inbounds, from.Inbound->Tag)) &&
         (users.is_null() || names(users, from.Client));
}

bool takesAll(const json::value& rule) {
  return std::ranges::all_of(rule.as_object(), [&](const auto& member) {
    const std::string_view key = member.key();
    if (key == "network") return TextsOf(member.value()).size() > 1;
    return key == "inboundTag" || key == "user" || !IsCondition(key);
  });
}

class Routes {
 public:
  Routes(const json::value& routing, const json::value& outbounds) : routing_(routing) {
    for (const json::value& outbound : outbounds.get_array()) tags_.emplace_back(FindText(outbound, "tag"));
  }

  // Returns the outbounds by which connections that have arrived may leave.
  std::vector<std::string> From(const Arrival& arrival) const {
    std::vector<std::string> ways;
    for (const json::value& rule : Elements(routing_, "rules")) {
      if (!rule.is_object() || !mayTake(rule, arrival)) continue;
      if (const std::string_view tag = FindText(rule, "outboundTag"); !tag.empty()) ways.emplace_back(tag);
      else addBalanced(FindText(rule, "balancerTag"), ways);
      if (takesAll(rule)) return ways;
    }
    if (!tags_.empty()) ways.push_back(tags_.front());
    return ways;
  }

 private:
  void addBalanced(std::string_view balancer, std::vector<std::string>& ways) const {
    for (const json::value& one : Elements(routing_, "balancers")) {
      if (FindText(one, "tag") != balancer) continue;
      for (const std::string& selector : TextsOf(At(one, "selector")))
        std::ranges::copy_if(tags_, std::back_inserter(ways),
                             [&](const std::string& tag) { return tag.starts_with(selector); });
      if (const std::string_view last = FindText(one, "fallbackTag"); !last.empty()) ways.emplace_back(last);
    }
  }

  const json::value& routing_;
  std::vector<std::string> tags_;
};

// Circles --------------------------------------------------------------------------------------------------

std::vector<Arrival> arrivalsOf(const json::value& outbound, const OwnInbounds& own) {
  std::vector<Arrival> arrivals;
  // Behind another outbound, private addresses are those of another network.
  const bool leavesElsewhere = !DialersOf(outbound).empty();
  for (const Destination& server : ServersOf(outbound)) {
    const auto address = net::Address::Parse(server.Host);
    if (leavesElsewhere && address && net::IsBlockedIP(*address)) continue;
    for (const OwnInbound* inbound : own.At(server, Tcp | Udp))
      if (auto client = clientOf(outbound, *inbound)) arrivals.push_back({inbound, *std::move(client)});
  }
  return arrivals;
}

}  // namespace

RefusedOutbounds FindOutboundCircles(const json::value& routing, const json::value& outbounds,
                                     const OwnInbounds& own) {
  RefusedOutbounds circles;
  if (!outbounds.is_array()) return circles;
  std::map<std::string, std::vector<Arrival>, std::less<>> returning;
  for (const json::value& outbound : outbounds.get_array())
    if (auto arrivals = arrivalsOf(outbound, own); !arrivals.empty())
      returning.emplace(FindText(outbound, "tag"), std::move(arrivals));
  if (returning.empty()) return circles;

  const Routes routes(routing, outbounds);
  for (const auto& [tag, arrivals] : returning) {
    std::vector<std::string> way{tag};
    bool isCircle = false;
    for (std::size_t i = 0; i < way.size() && !isCircle; ++i) {
      const auto next = returning.find(way[i]);
      if (next == returning.end()) continue;
      for (const Arrival& arrival : next->second)
        for (std::string& further : routes.From(arrival)) {
          isCircle |= further == tag;
          if (!std::ranges::count(way, further)) way.push_back(std::move(further));
        }
    }
    if (isCircle)
      circles.push_back({tag, fmt::format("it leads to this server's own inbound {}, whose traffic may leave "
                                          "by it again, in a circle",
                                          Quoted(arrivals.front().Inbound->Tag))});
  }
  return circles;
}

bool LeavesDirectly(const json::value& routing, const json::value& outbounds, const OwnInbound& tunnel) {
  const json::array* list = outbounds.if_array();
  if (!list || list->empty()) return false;
  const json::value* way = &list->front();
  for (const json::value& rule : Elements(routing, "rules")) {
    if (!rule.is_object() || !mayTake(rule, {&tunnel, ""})) continue;
    if (At(rule, "inboundTag").is_null() && !takesAll(rule)) continue;
    way = FindTag(*list, FindText(rule, "outboundTag"));
    break;
  }
  return way && EqualIgnoringCase(FindText(*way, "protocol"), "freedom") && DialersOf(*way).empty();
}

}  // namespace core
