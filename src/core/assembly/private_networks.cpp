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

// Whether all of the range is private.
bool isPrivate(const std::string& text) {
  if (EqualIgnoringCase(text, "geoip:private")) return true;
  const auto range = net::Prefix::Parse(text);
  return range && std::ranges::any_of(net::PrivateNetworks, [&](const char* network) {
           const net::Prefix whole = net::Prefix::Parse(network).value();
           return whole.Bits <= range->Bits && whole.Contains(range->Network);
         });
}

// Returns the final rule that lets people reach the private addresses that a routing rule names, or nullopt
// if it names none.
std::optional<json::object> openingFor(const json::value& rule) {
  std::vector<std::string> ranges = TextsOf(At(rule, "ip"));
  std::erase_if(ranges, [](const std::string& range) { return !isPrivate(range); });
  if (ranges.empty()) return std::nullopt;
  json::object opening{{"action", "allow"}, {"ip", json::value_from(ranges)}};
  for (const char* condition : {"port", "network"})
    if (const json::value* value = FindMember(rule, condition)) opening[condition] = *value;
  return opening;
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
  const json::value& ports = At(rule, "port");
  const std::vector<std::string> portRanges =
      ports.is_string() ? TextsOf(ports) : std::vector{CompactJson(ports)};
  const auto isOurs = [&](const std::string& tag) { return std::ranges::count(tags, json::value(tag)) > 0; };
  return (inbounds.empty() || std::ranges::any_of(inbounds, isOurs)) &&
         (ranges.empty() || std::ranges::any_of(ranges, [&](auto& one) { return mayHold(one, address); })) &&
         (ports.is_null() ||
          std::ranges::any_of(portRanges, [&](auto& one) { return isInRange(one, port); }));
}

// Whether what the rule takes may leave from this machine itself.
bool leavesHere(const Draft& draft, const json::value& rule) {
  const auto mayChoose = [&](const json::value& balancer, std::string_view tag) {
    return FindText(balancer, "fallbackTag") == tag ||
           std::ranges::any_of(TextsOf(At(balancer, "selector")),
                               [&](const std::string& start) { return tag.starts_with(start); });
  };
  const std::string_view target = FindText(rule, "outboundTag");
  const json::value* const balancer =
      target.empty() ? FindTag(Elements(draft.Routing, "balancers"), FindText(rule, "balancerTag")) : nullptr;
  return std::ranges::any_of(draft.Outbounds.get_array(), [&](const json::value& outbound) {
    const std::string_view tag = FindText(outbound, "tag");
    return balancer ? isA(outbound, {"freedom"}) && mayChoose(*balancer, tag)
                    : tag == target && isA(outbound, {"freedom", "blackhole"});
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
    const json::value rule = (*rules)[rules->size() - left];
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
    if (auto opening = openingFor(rule)) {
      json::array finalRules = closing;
      finalRules.insert(finalRules.begin(), *std::move(opening));
      leadToCopy(travellers.Clients, finalRules);
    }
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
