#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/assembly/public_twins.h"
#include "core/assembly/steps.h"
#include "core/config/conditions.h"
#include "core/config/dns_servers.h"
#include "core/config/own_outbounds.h"
#include "net/address_guard.h"

namespace core {
namespace {

constexpr const char* usualDnsTag = "tolvi-dns";

// Whether the rule has no condition but these, and perhaps both networks.
bool hasOnly(const json::value& rule, std::initializer_list<std::string_view> conditions) {
  return rule.is_object() && std::ranges::all_of(rule.get_object(), [&](const auto& member) {
           const std::string_view key = member.key();
           if (key == "network") return TextsOf(member.value()).size() > 1;
           return !IsCondition(key) || std::ranges::count(conditions, key);
         });
}

bool isA(const json::value* outbound, const char* protocol) {
  return outbound && EqualIgnoringCase(FindText(*outbound, "protocol"), protocol);
}

// Inbounds of the template and bridges are the operator's own ways.
bool isForClients(const InboundConfig& inbound) {
  return inbound.InboundID &&
         (inbound.Protocol == "http" || inbound.Protocol == "socks" || inbound.Protocol == "mixed");
}

// Whether the rule is meant for certain addresses or hosts. Of a whole country, a client may own a name.
bool namesPlaces(const json::value& rule) {
  const auto isHost = [](const std::string& domain) {
    return domain.contains('.') &&
           (!domain.contains(':') || domain.starts_with("full:") || domain.starts_with("domain:"));
  };
  return !At(rule, "ip").is_null() || std::ranges::any_of(TextsOf(At(rule, "domain")), isHost);
}

// Whether the rule may be meant for places in private networks.
bool namesPrivatePlaces(const json::value& rule) {
  const auto isPrivate = [](const std::string& range) {
    const auto address = net::Address::Parse(range.substr(0, range.find('/')));
    return EqualIgnoringCase(range, "geoip:private") || (address && net::IsBlockedIP(*address));
  };
  const std::vector<std::string> ranges = TextsOf(At(rule, "ip"));
  return ranges.empty() ? namesPlaces(rule) : std::ranges::any_of(ranges, isPrivate);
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

// Has the rules take what comes out of the copies of loopbacks like what comes out of the originals. Returns
// the inbound tags of the copies.
json::array followLoopbacks(json::array& rules, const json::array& outbounds) {
  json::array copies;
  for (const json::value& outbound : outbounds) {
    if (!isA(&outbound, "loopback")) continue;
    const std::string tag(FindText(At(outbound, "settings"), "inboundTag"));
    const std::string copy = PublicTwinOf(tag);
    if (std::ranges::count(copies, json::value(copy))) continue;
    copies.emplace_back(copy);
    for (json::value& rule : rules) {
      std::vector<std::string> inbounds = TextsOf(At(rule, "inboundTag"));
      if (!std::ranges::count(inbounds, tag)) continue;
      inbounds.push_back(copy);
      rule.get_object()["inboundTag"] = json::value_from(inbounds);
    }
  }
  return copies;
}

json::array* rulesOf(Draft& draft) {
  json::object* routing = SectionObject(draft.Routing);
  return routing ? SectionArray((*routing)["rules"]) : nullptr;
}

// The core's own questions ---------------------------------------------------------------------------------

// Gives the section a tag, which its questions then have for an inbound's. Returns all tags of its servers.
json::array tagsOfQuestions(json::object& dns) {
  if (FindText(dns, "tag").empty()) dns["tag"] = usualDnsTag;
  json::array tags{dns["tag"]};
  for (const json::value& server : Elements(dns, "servers"))
    if (const std::string_view tag = FindText(server, "tag"); !tag.empty()) tags.emplace_back(tag);
  return tags;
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

}  // namespace

void GuardPrivateNetworks(Draft& draft) {
  ObservePublicTwins(draft.Rest);
  json::array* rules = rulesOf(draft);
  json::array tags;
  for (const InboundConfig& inbound : draft.Inbounds)
    if (isForClients(inbound)) tags.emplace_back(inbound.Tag);
  if (!rules || tags.empty() || !draft.Outbounds.is_array() || draft.Outbounds.get_array().empty()) return;

  std::ranges::copy(followLoopbacks(*rules, draft.Outbounds.get_array()), std::back_inserter(tags));
  rules->push_back(
      {{"type", "field"}, {"outboundTag", FindText(draft.Outbounds.get_array().front(), "tag")}});
  // `left` counts from the end, as rules are added in front.
  for (std::size_t left = rules->size(); left > 0; --left) {
    const json::value& rule = (*rules)[rules->size() - left];
    if (!rule.is_object() || namesPlaces(rule)) continue;
    json::array theirs = amongInbounds(rule, tags);
    if (theirs.empty()) continue;
    const std::string balancer(FindText(rule, "outboundTag").empty() ? FindText(rule, "balancerTag") : "");
    const std::string twin = balancer.empty() ? AddPublicOutbound(draft, FindText(rule, "outboundTag"))
                                              : AddPublicBalancer(draft, balancer);
    if (twin.empty()) continue;
    json::object guarded = (*rules)[rules->size() - left].get_object();
    guarded.erase("ruleTag");
    guarded["inboundTag"] = std::move(theirs);
    guarded[balancer.empty() ? "outboundTag" : "balancerTag"] = twin;
    rules->insert(rules->end() - static_cast<std::ptrdiff_t>(left), std::move(guarded));
  }
  rules->pop_back();
}

void OpenNamedPlaces(Draft& draft) {
  json::array* rules = rulesOf(draft);
  json::array relays;
  for (const InboundConfig& inbound : draft.Inbounds)
    if (inbound.IsRelay) relays.emplace_back(inbound.Tag);
  if (!rules || relays.empty() || !draft.Outbounds.is_array()) return;
  for (std::size_t i = 0; i < rules->size(); ++i) {
    const json::value& rule = (*rules)[i];
    if (!rule.is_object() || !namesPrivatePlaces(rule)) continue;
    json::array theirs = amongInbounds(rule, relays);
    const std::string twin = theirs.empty() ? "" : AddPrivateOutbound(draft, FindText(rule, "outboundTag"));
    if (twin.empty()) continue;
    json::object open = rule.get_object();
    open.erase("ruleTag");
    open["inboundTag"] = std::move(theirs);
    open["outboundTag"] = twin;
    rules->insert(rules->begin() + static_cast<std::ptrdiff_t>(i), std::move(open));
    ++i;
  }
}

void ReachDnsServers(Draft& draft) {
  const DnsServersByPort servers = PrivateDnsServers(draft.DNS);
  json::array* rules = rulesOf(draft);
  if (servers.empty() || !rules || !draft.Outbounds.is_array() || draft.Outbounds.get_array().empty()) return;
  const json::array tags = tagsOfQuestions(draft.DNS.get_object());
  bool isNeeded = false;
  for (const auto& [port, addresses] : servers)
    for (const std::string& text : addresses) {
      const net::Address address = net::Address::Parse(text).value();
      const auto taker = std::ranges::find_if(
          *rules, [&, port = port](auto& rule) { return takes(rule, tags, address, port); });
      const json::value* outbound = taker == rules->end()
                                        ? &draft.Outbounds.get_array().front()
                                        : draft.FindOutbound(FindText(*taker, "outboundTag"));
      if (!isA(outbound, "freedom") && !isA(outbound, "blackhole")) continue;
      rules->insert(taker, json::object{{"type", "field"},
                                        {"inboundTag", tags},
                                        {"ip", json::array{text}},
                                        {"port", std::to_string(port)},
                                        {"outboundTag", DnsOutboundTag}});
      isNeeded = true;
    }
  if (isNeeded) draft.Outbounds.get_array().push_back({{"tag", DnsOutboundTag}, {"protocol", "freedom"}});
}

}  // namespace core
