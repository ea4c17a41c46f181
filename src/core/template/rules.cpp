#include "core/template/rules.h"

#include <map>
#include <set>

#include "base/text.h"
#include "core/assembly/sections.h"
#include "net/address_guard.h"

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

// The servers of the "dns" section --------------------------------------------------------------------------

struct Endpoint {
  std::string Host;
  std::int64_t Port = 0;
};

bool isRemoteDoh(std::string_view address) {
  const std::string scheme =
      LowerAscii(Trim(address.substr(0, std::min(address.find("://"), address.size()))));
  return address.contains("://") && (scheme == "https" || scheme == "h2c");
}

// "tcp://[fd00::53]:5353/path", with or without each of its parts.
Endpoint splitAddressHostPort(std::string_view address) {
  const std::int64_t usual = isRemoteDoh(address) ? 443 : 53;
  std::string rest = Trim(address);
  if (const std::size_t scheme = rest.find("://"); scheme != rest.npos) rest.erase(0, scheme + 3);
  rest.resize(std::min(rest.find('/'), rest.size()));
  if (const std::size_t bracket = rest.find(']'); rest.starts_with('[') && bracket != rest.npos) {
    const std::string_view after = std::string_view(rest).substr(bracket + 1);
    return {rest.substr(1, bracket - 1),
            after.starts_with(':') ? ParseInteger(after.substr(1)).value_or(usual) : usual};
  }
  const std::size_t colon = rest.find(':');
  if (colon == rest.npos || colon != rest.rfind(':')) return {rest, usual};  // a name, or a bare IPv6 address
  return {rest.substr(0, colon), ParseInteger(rest.substr(colon + 1)).value_or(usual)};
}

std::int64_t explicitPort(const json::value& server) {
  const json::value* port = FindMember(server, "port");
  const double number = port && port->is_number() ? port->to_number<double>() : 0;
  return number > 0 && number < 65536 ? static_cast<std::int64_t>(number) : 0;
}

// Returns nullopt for host names and public addresses.
std::optional<Endpoint> privateDnsServerEndpoint(const json::value& server) {
  const std::string address(server.is_string() ? std::string_view(server.get_string())
                                               : FindText(server, "address"));
  Endpoint endpoint = splitAddressHostPort(address);
  if (const std::int64_t port = explicitPort(server); port > 0 && !isRemoteDoh(address)) endpoint.Port = port;
  const auto ip = net::Address::Parse(endpoint.Host);
  if (!ip || !net::IsBlockedIP(*ip)) return std::nullopt;
  return Endpoint{ip->Text(), endpoint.Port};
}

using ServersByPort = std::map<std::int64_t, std::set<std::string>>;

ServersByPort collectPrivateDnsServers(const json::value& config) {
  ServersByPort byPort;
  const json::object* dns = FindObject(config, "dns");
  if (!dns) return byPort;
  for (const json::value& server : Elements(*dns, "servers"))
    if (const auto endpoint = privateDnsServerEndpoint(server)) byPort[endpoint->Port].insert(endpoint->Host);
  return byPort;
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
bool isSameByHand(const json::value& rule, const ServersByPort& servers) {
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

bool isManaged(const json::value& rule, const ServersByPort& servers) {
  return FindText(rule, "ruleTag") == managedTag || isSameByHand(rule, servers);
}

bool blocksPrivateAddresses(const json::value& rule) {
  return FindText(rule, "outboundTag") == "blocked" &&
         std::ranges::any_of(ipsOf(rule),
                             [](const std::string& ip) { return EqualIgnoringCase(ip, "geoip:private"); });
}

json::array rebuildDnsAllowRules(const json::array& rules, const ServersByPort& servers) {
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
  json::array rebuilt = rebuildDnsAllowRules(*rules, collectPrivateDnsServers(config));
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
