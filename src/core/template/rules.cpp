#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/assembly/sections.h"
#include "core/config/dns_servers.h"
#include "core/template/edits.h"

namespace core {
namespace {

constexpr const char* managedTag = "tolvi-dns-allow";

// Returns the routing rules, or nullopt unless all of them are objects. A missing list counts as an empty
// one.
std::optional<json::array> rulesOf(const json::object& routing) {
  const json::value* rules = routing.if_contains("rules");
  if (!rules || rules->is_null()) return json::array();
  const json::array* list = rules->if_array();
  if (!list || !std::ranges::all_of(*list, [](const json::value& rule) { return rule.is_object(); }))
    return std::nullopt;
  return *list;
}

// Managed rules ---------------------------------------------------------------------------------------------

json::object allowRule(std::int64_t port, const std::set<std::string>& ips) {
  return {{"type", "field"},
          {"ruleTag", managedTag},
          {"ip", json::array(ips.begin(), ips.end())},
          {"port", std::to_string(port)},
          {"outboundTag", "direct"}};
}

std::vector<std::string> ipsOf(const json::value& rule) {
  if (const std::string_view single = FindText(rule, "ip"); !single.empty()) return {std::string(single)};
  std::vector<std::string> ips;
  for (const json::value& ip : Elements(rule, "ip"))
    if (ip.is_string()) ips.emplace_back(ip.get_string());
  return ips;
}

// Whether a rule without the managed tag is equivalent to a managed rule.
bool isSameByHand(const json::value& rule, const DnsServersByPort& servers) {
  for (const auto& member : rule.get_object()) {
    const bool isEnabled = member.key() == "enabled" && member.value() == true;
    if (!isEnabled && member.key() != "ip" && member.key() != "port" && member.key() != "type" &&
        member.key() != "outboundTag")
      return false;
  }
  if (FindText(rule, "type") != "field" || FindText(rule, "outboundTag") != "direct") return false;
  std::vector<std::string> ips = ipsOf(rule);
  std::ranges::sort(ips);
  return std::ranges::any_of(servers, [&](const auto& group) {
    return FindText(rule, "port") == std::to_string(group.first) && std::ranges::equal(ips, group.second);
  });
}

bool isManaged(const json::value& rule, const DnsServersByPort& servers) {
  return FindText(rule, "ruleTag") == managedTag || isSameByHand(rule, servers);
}

bool blocksPrivateAddresses(const json::value& rule) {
  return FindText(rule, "outboundTag") == "blocked" &&
         std::ranges::any_of(ipsOf(rule),
                             [](const std::string& ip) { return EqualIgnoringCase(ip, "geoip:private"); });
}

json::array rebuildDnsAllowRules(const json::array& rules, const DnsServersByPort& servers) {
  json::array rebuilt;
  for (const json::value& rule : rules)
    if (!isManaged(rule, servers)) rebuilt.push_back(rule);
  auto place = std::ranges::find_if(rebuilt, blocksPrivateAddresses);
  if (place == rebuilt.end()) return rebuilt;
  for (const auto& [port, ips] : servers)
    place = rebuilt.insert(place, json::value(allowRule(port, ips))) + 1;
  return rebuilt;
}

}  // namespace

bool EnsureStatsRouting(json::value& config) {
  json::object* root = config.if_object();
  if (!root) return false;
  const json::value* stored = root->if_contains("routing");
  json::value routing = stored && !stored->is_null() ? *stored : json::object();
  std::optional<json::array> rules = routing.is_object() ? rulesOf(routing.get_object()) : std::nullopt;
  if (!rules) return false;

  const auto found = std::ranges::find_if(*rules, IsApiRule);
  if (found == rules->begin() && !rules->empty()) return false;
  json::value rule{{"type", "field"}, {"inboundTag", json::array{"api"}}, {"outboundTag", "api"}};
  if (found != rules->end()) {
    rule = std::move(*found);
    rules->erase(found);
  }
  rule.get_object().erase("enabled");
  rules->insert(rules->begin(), std::move(rule));
  routing.get_object()["rules"] = *std::move(rules);
  (*root)["routing"] = std::move(routing);
  return true;
}

bool EnsureDnsServerRouting(json::value& config) {
  json::object* routing = FindObject(config, "routing");
  const std::optional<json::array> rules = routing ? rulesOf(*routing) : std::nullopt;
  if (!rules) return false;
  json::array rebuilt = rebuildDnsAllowRules(*rules, PrivateDnsServers(At(config, "dns")));
  if (EqualJson(*rules, rebuilt)) return false;
  (*routing)["rules"] = std::move(rebuilt);
  return true;
}

bool RewriteDNSOutboundQTypeZero(json::value& config) {
  bool changed = false;
  for (json::value& outbound : Elements(config, "outbounds")) {
    json::object* settings = FindObject(outbound, "settings");
    if (!settings || !EqualIgnoringCase(FindText(outbound, "protocol"), "dns")) continue;
    for (json::value& rule : Elements(*settings, "rules")) {
      json::value* type = FindMember(rule, "qType");
      if (!type || !type->is_number() || !EqualJson(*type, 0)) continue;
      *type = "0";
      changed = true;
    }
  }
  return changed;
}

}  // namespace core
