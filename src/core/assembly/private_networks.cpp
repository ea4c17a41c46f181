#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/assembly/steps.h"
#include "core/config/conditions.h"
#include "core/config/dns_servers.h"
#include "core/config/outbounds.h"
#include "core/config/own_outbounds.h"
#include "core/config/users.h"
#include "model/protocols.h"
#include "net/address_guard.h"

namespace core {
namespace {

constexpr const char* usualDnsTag = "tolvi-dns";
const std::string dnsOutboundTag = OwnTagOf(usualDnsTag);  // takes the core's questions to private networks

json::array* rulesOf(Draft& draft) {
  json::object* routing = SectionObject(draft.Routing);
  return routing ? SectionArray((*routing)["rules"]) : nullptr;
}

bool isA(const json::value& outbound, std::initializer_list<std::string_view> protocols) {
  const std::string_view protocol = FindText(outbound, "protocol");
  return std::ranges::any_of(protocols, [&](auto one) { return EqualIgnoringCase(protocol, one); });
}

const json::value* balancerOf(const Draft& draft, const json::value& rule) {
  if (!FindText(rule, "outboundTag").empty()) return nullptr;
  return FindTag(Elements(draft.Routing, "balancers"), FindText(rule, "balancerTag"));
}

bool selects(const json::value& balancer, const json::value& outbound) {
  return std::ranges::any_of(TextsOf(At(balancer, "selector")), [&](const std::string& start) {
    return FindText(outbound, "tag").starts_with(start);
  });
}

// Returns the tags that the core's own questions have for an inbound's.
json::array tagsOfQuestions(const json::value& dns) {
  json::array tags;
  const auto add = [&](const json::value& named) {
    if (const std::string_view tag = FindText(named, "tag"); !tag.empty()) tags.emplace_back(tag);
  };
  add(dns);
  for (const json::value& server : Elements(dns, "servers")) add(server);
  return tags;
}

// Clients -------------------------------------------------------------------------------------------------

// Whether the outbound takes people to whatever address they choose, unless the core itself refuses it.
bool leadsAnywhere(const json::value& outbound) {
  const json::value& settings = At(outbound, "settings");
  const std::string_view redirect = FindText(settings, "redirect");
  const std::string_view host = redirect.substr(0, std::min(redirect.rfind(':'), redirect.size()));
  const bool keepsAddress = host.empty() || host == "0.0.0.0" || host == "[::]";
  const auto decidesAll = [](const json::value& rule) {
    return At(rule, "ip").is_null() && At(rule, "port").is_null() && At(rule, "network").is_null();
  };
  return isA(outbound, {"freedom"}) && keepsAddress &&
         std::ranges::none_of(Elements(settings, "finalRules"), decidesAll);
}

void addFinalRules(json::value& outbound, const json::array& more) {
  json::value& rules = EnsureObject(outbound.get_object(), "settings")["finalRules"];
  if (json::array* list = SectionArray(rules)) list->insert(list->end(), more.begin(), more.end());
}

// Adds a copy of the outbound that has further final rules, once, and returns its tag.
std::string addCopy(json::array& outbounds, json::value outbound, const json::array& more) {
  const std::string tag = OwnTagOf(FindText(outbound, "tag"), more.empty() ? "" : CompactJson(more));
  if (FindTag(outbounds, tag)) return tag;
  outbound.get_object()["tag"] = tag;
  addFinalRules(outbound, more);
  outbounds.push_back(std::move(outbound));
  return tag;
}

bool isWithin(const net::Prefix& inner, const net::Prefix& outer) {
  return outer.Bits <= inner.Bits && outer.Contains(inner.Network);
}

bool isAllPrivate(const std::string& text) {
  const auto range = net::Prefix::Parse(text);
  return range && std::ranges::any_of(net::PrivateNetworks, [&](const char* network) {
           return isWithin(*range, net::Prefix::Parse(network).value());
         });
}

// Whether it is "geoip:private" or a list of the operator's own. With "!", a list stands for everything else.
bool isList(const std::string& text) {
  const bool isOwn = text.starts_with("ext:") || text.starts_with("ext-ip:");
  return EqualIgnoringCase(text, "geoip:private") || (isOwn && !text.contains('!'));
}

// Loopback, and where clouds tell their servers' keys. Who names a list of addresses doesn't mean these.
constexpr const char* neverByList[] = {
    "0.0.0.0/8",       "127.0.0.0/8",   "169.254.0.0/16",     "::/127",      "fe80::/10",
    "100.100.100.200", "fd00:ec2::254", "fd00:c1::a9fe:a9fe", "fd00:42::42", "fd20:ce::254"};

// Returns the final rules that let people reach the private addresses that a routing rule names, or none if
// it names none.
json::array openingFor(const json::value& rule) {
  const std::vector<std::string> named = TextsOf(At(rule, "ip"));
  json::array opening;
  const auto allow = [&](auto isMeant) {
    std::vector<std::string> ranges;
    std::ranges::copy_if(named, std::back_inserter(ranges), isMeant);
    if (ranges.empty()) return;
    json::object allowing{{"action", "allow"}, {"ip", json::value_from(ranges)}};
    for (const char* condition : {"port", "network"})
      if (const json::value* value = FindMember(rule, condition)) allowing[condition] = *value;
    opening.push_back(std::move(allowing));
  };
  allow(isAllPrivate);
  if (std::ranges::any_of(named, isList)) {
    opening.push_back({{"action", "block"}, {"ip", json::value_from(neverByList)}});
    allow(isList);
  }
  return opening;
}

// Whether it is what lies outside a country, such as "geoip:!cn". Private addresses do.
bool isOutsideCountry(const std::string& text) {
  return text.contains("geoip:") && text.contains('!') && !text.ends_with("private");
}

// Returns the private ones of the addresses that the rule takes, and all that stand in the operator's own
// lists.
std::vector<std::string> privateAmong(const json::value& rule) {
  const std::vector<std::string> named = TextsOf(At(rule, "ip"));
  if (named.empty() || std::ranges::any_of(named, isOutsideCountry))
    return {std::begin(net::PrivateNetworks), std::end(net::PrivateNetworks)};
  std::vector<std::string> found;
  for (const std::string& text : named) {
    if (isAllPrivate(text) || isList(text)) found.push_back(text);
    else if (const auto range = net::Prefix::Parse(text))
      std::ranges::copy_if(net::PrivateNetworks, std::back_inserter(found), [&](const char* network) {
        return isWithin(net::Prefix::Parse(network).value(), *range);
      });
  }
  return found;
}

// Returns what the balancer's rule becomes for the operator's connections: it takes private addresses alone,
// and leads to the first outbound that the balancer selects. Returns null if one of them leads elsewhere,
// such as a proxy, as the addresses may lie behind that.
json::value pastBalancer(const Draft& draft, json::value rule, const json::value& balancer) {
  const std::vector<std::string> addresses = privateAmong(rule);
  json::array selected;
  std::ranges::copy_if(draft.Outbounds.get_array(), std::back_inserter(selected),
                       [&](const json::value& outbound) { return selects(balancer, outbound); });
  if (addresses.empty() || selected.empty() || !std::ranges::all_of(selected, leadsAnywhere)) return nullptr;
  json::object& members = rule.get_object();
  members.erase("balancerTag");
  members["ip"] = json::value_from(addresses);
  members["outboundTag"] = FindText(selected.front(), "tag");
  return rule;
}

// Returns a rule that takes what no other one does, for the first outbound.
json::object defaultRule(const Draft& draft) {
  json::object rule{{"type", "field"}, {"outboundTag", FindText(draft.Outbounds.get_array().front(), "tag")}};
  // With this strategy the core looks names up if no rule takes them, and then asks the rules again.
  if (EqualIgnoringCase(FindText(draft.Routing, "domainStrategy"), "IPIfNonMatch"))
    rule["ip"] = json::array{"0.0.0.0/0", "::/0"};
  else rule["network"] = "tcp,udp";
  return rule;
}

// Inbound tags of those for whom rules need outbounds of their own.
struct Travellers {
  json::array Clients;  // who may only go where a rule names the address
  json::array Operators;  // the operator's own connections
  bool AreLetIn = false;  // whether the core would let some of the clients into private networks
};

Travellers travellersIn(const Draft& draft) {
  Travellers found{.Operators = tagsOfQuestions(draft.DNS)};
  for (const InboundConfig& inbound : draft.Inbounds) {
    const bool isLetIn = inbound.InboundID && HasAccounts(inbound);
    found.AreLetIn = found.AreLetIn || isLetIn;
    if (isLetIn || inbound.IsRelay) found.Clients.emplace_back(inbound.Tag);
    else if (!ProtocolOf(inbound.Protocol).HasClients() && inbound.Tag != "api")
      found.Operators.emplace_back(inbound.Tag);
  }
  return found;
}

// Returns those of the inbounds whose connections the rule may take.
json::array amongInbounds(const json::value& rule, const json::array& tags) {
  const json::value& wanted = At(rule, "inboundTag");
  if (wanted.is_null()) return tags;
  json::array found;
  for (const std::string& tag : TextsOf(wanted))
    if (std::ranges::count(tags, json::value(tag))) found.emplace_back(tag);
  return found;
}

// The core's own questions ---------------------------------------------------------------------------------

// Whether the rule has no condition but these, and perhaps both networks.
bool hasOnly(const json::value& rule, std::initializer_list<std::string_view> conditions) {
  return rule.is_object() && std::ranges::all_of(rule.get_object(), [&](const auto& member) {
           const std::string_view key = member.key();
           if (key == "network") return TextsOf(member.value()).size() > 1;
           return !IsCondition(key) || std::ranges::count(conditions, key);
         });
}

bool isInRange(const std::string& range, std::int64_t port) {
  const std::vector<std::string> ends = Split(range, '-');
  return ParseInteger(Trim(ends.front())).value_or(65536) <= port &&
         port <= ParseInteger(Trim(ends.back())).value_or(0);
}

bool mayHold(const std::string& range, const net::Address& address) {
  if (EqualIgnoringCase(range, "geoip:private")) return true;
  const auto prefix = net::Prefix::Parse(range);
  return prefix && prefix->Contains(address);
}

// Whether the rule takes a question to the server.
bool takes(const json::value& rule, const json::array& tags, const net::Address& address, std::int64_t port) {
  if (!hasOnly(rule, {"inboundTag", "ip", "port"})) return false;
  const std::vector<std::string> inbounds = TextsOf(At(rule, "inboundTag"));
  const std::vector<std::string> ranges = TextsOf(At(rule, "ip"));
  const std::vector<std::string> ports = PortsOf(rule);
  const auto isOurs = [&](const std::string& tag) { return std::ranges::count(tags, json::value(tag)) > 0; };
  return (inbounds.empty() || std::ranges::any_of(inbounds, isOurs)) &&
         (ranges.empty() || std::ranges::any_of(ranges, [&](auto& one) { return mayHold(one, address); })) &&
         (At(rule, "port").is_null() ||
          std::ranges::any_of(ports, [&](auto& one) { return isInRange(one, port); }));
}

// Whether what the rule takes may leave from this machine itself.
bool leavesHere(const Draft& draft, const json::value& rule) {
  const json::value* const balancer = balancerOf(draft, rule);
  return std::ranges::any_of(draft.Outbounds.get_array(), [&](const json::value& outbound) {
    const std::string_view tag = FindText(outbound, "tag");
    if (!balancer) return tag == FindText(rule, "outboundTag") && isA(outbound, {"freedom", "blackhole"});
    return isA(outbound, {"freedom"}) &&
           (selects(*balancer, outbound) || FindText(*balancer, "fallbackTag") == tag);
  });
}

}  // namespace

void GuardPrivateNetworks(Draft& draft) {
  json::array* const rules = rulesOf(draft);
  json::array* const outbounds = draft.Outbounds.if_array();
  if (!rules || !outbounds || outbounds->empty()) return;

  const Travellers travellers = travellersIn(draft);
  json::array closing;
  if (travellers.AreLetIn)
    closing.push_back({{"action", "block"}, {"ip", json::value_from(net::PrivateNetworks)}});
  const std::size_t count = outbounds->size();
  rules->push_back(defaultRule(draft));
  // `left` counts from the end, as rules are added in front.
  for (std::size_t left = rules->size(); left > 0; --left) {
    json::value rule = (*rules)[rules->size() - left];
    const json::value* const balancer = balancerOf(draft, rule);
    if (balancer) rule = pastBalancer(draft, std::move(rule), *balancer);
    const json::value* const found = draft.FindOutbound(FindText(rule, "outboundTag"));
    if (!found || !leadsAnywhere(*found)) continue;
    const auto leadToCopy = [&, outbound = *found](const json::array& inbounds, const json::array& more) {
      json::array theirs = amongInbounds(rule, inbounds);
      if (theirs.empty()) return;
      json::object other = rule.get_object();
      other.erase("ruleTag");
      other["inboundTag"] = std::move(theirs);
      other["outboundTag"] = addCopy(*outbounds, outbound, more);
      rules->insert(rules->end() - static_cast<std::ptrdiff_t>(left), std::move(other));
    };
    if (travellers.AreLetIn) leadToCopy(travellers.Operators, {});
    json::array finalRules = openingFor(rule);
    if (balancer || finalRules.empty()) continue;
    finalRules.insert(finalRules.end(), closing.begin(), closing.end());
    leadToCopy(travellers.Clients, finalRules);
  }
  rules->pop_back();
  if (!travellers.AreLetIn) return;
  for (std::size_t i = 0; i < count; ++i) {
    if (!leadsAnywhere((*outbounds)[i])) continue;
    addCopy(*outbounds, (*outbounds)[i], {});  // for OutboundBridges
    addFinalRules((*outbounds)[i], closing);
  }
}

void ReachDnsServers(Draft& draft) {
  const DnsServersByPort servers = PrivateDnsServers(draft.DNS);
  json::array* rules = rulesOf(draft);
  if (servers.empty() || !rules || !draft.Outbounds.is_array() || draft.Outbounds.get_array().empty()) return;
  if (FindText(draft.DNS, "tag").empty()) draft.DNS.get_object()["tag"] = usualDnsTag;
  const json::array tags = tagsOfQuestions(draft.DNS);
  bool isNeeded = false;
  rules->push_back(defaultRule(draft));
  for (const auto& [port, addresses] : servers)
    for (const std::string& text : addresses) {
      const net::Address address = net::Address::Parse(text).value();
      const auto taker = std::ranges::find_if(
          *rules, [&, port = port](auto& rule) { return takes(rule, tags, address, port); });
      if (!leavesHere(draft, *taker)) continue;
      rules->insert(taker, json::object{{"type", "field"},
                                        {"inboundTag", tags},
                                        {"ip", json::array{text}},
                                        {"port", std::to_string(port)},
                                        {"outboundTag", dnsOutboundTag}});
      isNeeded = true;
    }
  rules->pop_back();
  if (isNeeded)
    draft.Outbounds.get_array().push_back(
        {{"tag", dnsOutboundTag},
         {"protocol", "freedom"},
         {"settings", {{"finalRules", json::array{json::object{{"action", "allow"}}}}}}});
}

}  // namespace core
