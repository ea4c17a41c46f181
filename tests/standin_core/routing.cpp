/*
 * Keeps the routing rules and balancers and picks the way of a flow. Load replaces all of them,
 * while Append checks a section before it adds to them. Find walks the rules in their order and
 * turns the first usable match into an outbound tag, either the rule's own or one from its
 * balancer, where an entry in Overrides goes first. The class has no lock, so callers must keep
 * changes and lookups in different threads apart.
 */
#include "standin_core/routing.h"

#include "base/text/text.h"
#include "standin_core/verdict.h"

namespace standin {
namespace {

// "full:" wants the same name, "domain:" the name or one below it, and a pattern without a colon
// may stand anywhere in the host. Patterns with another prefix match nothing. The added dot lets
// "domain:a.com" match "x.a.com" but not "xa.com".
bool isDomain(const std::string& host, std::string_view pattern) {
  if (pattern.starts_with("full:")) return host == pattern.substr(5);
  if (!pattern.starts_with("domain:")) return pattern.find(':') == pattern.npos && host.contains(pattern);
  pattern.remove_prefix(7);
  return host == pattern || host.ends_with("." + std::string(pattern));
}

bool hasPort(std::int64_t port, const std::string& list) {
  for (const std::string& part : Split(list, ',')) {
    // A single port has one part, which is both front and back: "443,1000-2000" is tested as 443
    // to 443, then 1000 to 2000. std::stoll throws on text that is no number, so the list must
    // have been checked before.
    const std::vector<std::string> ends = Split(part, '-');
    if (std::stoll(ends.front()) <= port && port <= std::stoll(ends.back())) return true;
  }
  return false;
}

// A condition that the rule lacks holds for every flow. One that is there needs at least one
// fitting entry, so an empty list never holds.
template <class Test>
bool holds(const json::object& rule, std::string_view key, Test test) {
  return !rule.contains(key) || std::ranges::any_of(Texts(rule, key), test);
}

bool matches(const json::object& rule, const Flow& flow) {
  const auto is = [](const std::string& value) {
    return [&value](const auto& text) { return text == value; };
  };
  // One text may name several networks: "tcp,udp" contains "tcp".
  const auto network = [&](const std::string& text) { return text.contains(flow.Network); };
  const auto domain = [&](const std::string& text) { return isDomain(flow.Host, text); };
  const auto range = [&](const std::string& text) { return InRange(flow.Host, text); };
  const json::value* port = rule.if_contains("port");
  // A port may be a JSON number or a text; 443 and "443" both end up as the text that hasPort
  // splits.
  const std::string ports = !port               ? ""
                            : port->is_string() ? std::string(port->get_string())
                                                : CompactJson(*port);
  return holds(rule, "inboundTag", is(flow.InboundTag)) && holds(rule, "user", is(flow.User)) &&
         holds(rule, "protocol", is(flow.Protocol)) && holds(rule, "network", network) &&
         holds(rule, "domain", domain) && holds(rule, "ip", range) &&
         (ports.empty() || hasPort(flow.Port, ports));
}

}  // namespace

// Takes the section as it is, without checks. Of two balancers with the same tag the later one
// stays.
void Routing::Load(const json::object& section) {
  rules_.clear();
  balancers_.clear();
  Overrides.clear();
  for (const json::object* rule : Objects(section, "rules")) rules_.push_back(*rule);
  for (const json::object* balancer : Objects(section, "balancers"))
    balancers_[std::string(FindText(*balancer, "tag"))] = Texts(*balancer, "selector");
}

// The rules may lead to balancers that are there already.
Result<void> Routing::Append(const json::object& section) {
  // The present balancers are written back as JSON, so that the check below finds them when a new
  // rule names one.
  json::array balancers;
  for (const auto& [tag, selectors] : balancers_)
    balancers.push_back({{"tag", tag}, {"selector", json::array(selectors.begin(), selectors.end())}});
  for (const json::object* balancer : Objects(section, "balancers")) {
    if (HasBalancer(std::string(FindText(*balancer, "tag")))) return Fail("duplicate balancer tag");
    balancers.push_back(*balancer);
  }
  json::object whole = section;
  whole["balancers"] = balancers;
  // The section brings no observatory along, so an empty one is added for balancers that need one.
  TRY(CheckWhole({{"routing", whole}, {"observatory", json::object()}}));

  // Rules are gathered in a copy, and the members change only after the last check, so a failure
  // leaves the routing as it was. As new rules join the copy at once, a ruleTag used twice within
  // the section is found too.
  json::array rules = rules_;
  for (const json::object* rule : Objects(section, "rules")) {
    const std::string_view tag = FindText(*rule, "ruleTag");
    const auto isSame = [&](const json::value& other) { return FindText(other, "ruleTag") == tag; };
    if (!tag.empty() && std::ranges::any_of(rules, isSame)) return Fail("duplicate ruleTag {}", tag);
    rules.push_back(*rule);
  }
  rules_ = std::move(rules);
  for (const json::object* balancer : Objects(section, "balancers"))
    balancers_[std::string(FindText(*balancer, "tag"))] = Texts(*balancer, "selector");
  return {};
}

void Routing::RemoveRule(const std::string& tag) {
  json::array left;
  for (const json::value& rule : rules_)
    if (FindText(rule, "ruleTag") != tag) left.push_back(rule);
  rules_ = std::move(left);
}

// Selectors are prefixes: "proxy" selects "proxy-1" and "proxy-2". The result keeps the order of
// outboundTags, and an unknown balancer gives an empty list.
std::vector<std::string> Routing::Selected(const std::string& balancer,
                                           const std::vector<std::string>& outboundTags) const {
  std::vector<std::string> selected;
  const auto found = balancers_.find(balancer);
  if (found == balancers_.end()) return selected;
  for (const std::string& tag : outboundTags)
    if (std::ranges::any_of(found->second, [&](const auto& start) { return tag.starts_with(start); }))
      selected.push_back(tag);
  return selected;
}

std::optional<Way> Routing::Find(const Flow& flow, const std::vector<std::string>& outboundTags) const {
  for (const json::value& rule : rules_) {
    if (!matches(rule.get_object(), flow)) continue;
    const std::string balancer(FindText(rule, "balancerTag"));
    if (balancer.empty()) return Way{std::string(FindText(rule, "outboundTag")), {}};
    // An override is returned as it stands, without a look at the selectors or outboundTags.
    if (const auto forced = Overrides.find(balancer); forced != Overrides.end())
      return Way{forced->second, {balancer}};
    const std::vector<std::string> selected = Selected(balancer, outboundTags);
    // The first selected tag wins. If the balancer selects nothing, the search goes on with the
    // next rule.
    if (!selected.empty()) return Way{selected.front(), {balancer}};
  }
  return std::nullopt;
}

}  // namespace standin
