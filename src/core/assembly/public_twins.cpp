#include "core/assembly/public_twins.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/config/outbounds.h"
#include "core/config/own_outbounds.h"
#include "model/inbounds/hosts.h"
#include "net/address_guard.h"

namespace core {
namespace {

const json::value* findBalancer(const Draft& draft, std::string_view tag) {
  return FindTag(Elements(draft.Routing, "balancers"), tag);
}

bool isLoopback(const json::value& outbound) {
  return EqualIgnoringCase(FindText(outbound, "protocol"), "loopback");
}

bool isPrivateWay(const json::value& outbound) {
  if (isLoopback(outbound)) return true;  // behind it, the rules choose again
  const json::value& settings = At(outbound, "settings");
  return EqualIgnoringCase(FindText(outbound, "protocol"), "freedom") &&
         Elements(settings, "finalRules").empty() && FindText(settings, "redirect").empty();
}

bool selects(const json::value& balancer, std::string_view tag) {
  const json::value& selector = At(balancer, "selector");
  const json::array* const list = selector.if_array();
  if (list && std::ranges::count(*list, json::value(""))) return true;  // it selects all outbounds
  return std::ranges::any_of(TextsOf(selector), [&](const std::string& one) { return tag.starts_with(one); });
}

// Returns the outbound that takes over if the balancer chooses none, or nullopt if it always does. Only these
// strategies may wait for observations.
std::optional<std::string> lastResortOf(const json::value& balancer, const json::value& firstOutbound) {
  if (const std::string_view fallback = FindText(balancer, "fallbackTag"); !fallback.empty())
    return std::string(fallback);
  if (!Measures(FindText(At(balancer, "strategy"), "type"))) return std::nullopt;
  return std::string(FindText(firstOutbound, "tag"));
}

std::vector<std::string> operatorsOutbounds(const Draft& draft) {
  std::vector<std::string> tags;
  for (const json::value& outbound : draft.Outbounds.get_array())
    if (const std::string_view tag = FindText(outbound, "tag"); !tag.empty() && OperatorsTag(tag) == tag)
      tags.emplace_back(tag);
  return tags;
}

// Adds a way into an outbound that balancers can't select by its own tag, as they would select a private way
// with a longer one, too. It is no copy, as a tunnel can't be opened twice.
std::string addAlias(Draft& draft, const std::string& tag) {
  std::string alias = PublicTwinOf(tag);
  if (draft.FindOutbound(alias)) return alias;
  draft.Outbounds.get_array().push_back(
      {{"tag", alias}, {"protocol", "loopback"}, {"settings", {{"inboundTag", alias}}}});
  json::array& rules = *FindArray(draft.Routing, "rules");
  rules.insert(rules.begin(),
               json::object{{"type", "field"}, {"inboundTag", json::array{alias}}, {"outboundTag", tag}});
  return alias;
}

// Written out, as "geoip:private" needs a data file, without which the core wouldn't start.
json::array onlyPublicAddresses() {
  const json::object block{{"action", "block"}, {"ip", json::value_from(net::PrivateNetworks)}};
  return {block, json::object{{"action", "allow"}}};
}

// Adds a copy of the outbound, once, with another setting. Returns its tag.
std::string addTwin(Draft& draft, const json::value& outbound, std::string tag, const char* key,
                    json::value setting) {
  if (draft.FindOutbound(tag)) return tag;
  json::object twin = outbound.get_object();
  twin["tag"] = tag;
  EnsureObject(twin, "settings")[key] = std::move(setting);
  draft.Outbounds.get_array().push_back(std::move(twin));
  return tag;
}

}  // namespace

std::string AddPublicOutbound(Draft& draft, std::string_view tag) {
  const json::value* const outbound = draft.FindOutbound(tag);
  if (!outbound || !isPrivateWay(*outbound)) return "";
  if (!isLoopback(*outbound))
    return addTwin(draft, *outbound, PublicTwinOf(tag), "finalRules", onlyPublicAddresses());
  const std::string_view inboundTag = FindText(At(*outbound, "settings"), "inboundTag");
  return addTwin(draft, *outbound, PublicTwinOf(tag), "inboundTag", json::value(PublicTwinOf(inboundTag)));
}

std::string AddPrivateOutbound(Draft& draft, std::string_view tag) {
  const json::value* const outbound = draft.FindOutbound(tag);
  if (!outbound || isLoopback(*outbound) || !isPrivateWay(*outbound)) return "";
  return addTwin(draft, *outbound, PrivateTwinOf(tag), "finalRules",
                 json::array{json::object{{"action", "allow"}}});
}

std::string AddPublicBalancer(Draft& draft, std::string_view tag) {
  const json::value* const balancer = findBalancer(draft, tag);
  if (!balancer) return "";
  std::string twinTag = PublicTwinOf(tag);
  if (findBalancer(draft, twinTag)) return twinTag;

  const auto lastResort = lastResortOf(*balancer, draft.Outbounds.get_array().front());
  std::vector<std::string> chosen;
  std::map<std::string, std::string> twins;  // by the original's tag
  for (const std::string& one : operatorsOutbounds(draft)) {
    if (selects(*balancer, one)) chosen.push_back(one);
    if (std::string way = AddPublicOutbound(draft, one); !way.empty()) twins.emplace(one, std::move(way));
  }
  if (twins.empty()) return "";

  json::object twin = balancer->get_object();
  twin["tag"] = twinTag;
  if (lastResort)
    if (const std::string way = AddPublicOutbound(draft, *lastResort); !way.empty())
      twin["fallbackTag"] = way;
  if (std::ranges::any_of(chosen, [&](const std::string& one) { return twins.contains(one); })) {
    for (std::string& one : chosen) {
      const auto next = twins.lower_bound(one);
      if (next == twins.end() || !next->first.starts_with(one)) continue;  // it selects no private way
      one = next->first == one ? next->second : addAlias(draft, one);
    }
    twin["selector"] = json::value_from(chosen);
  }
  FindArray(draft.Routing, "balancers")->push_back(std::move(twin));
  return twinTag;
}

void ObservePublicTwins(Config& config) {
  for (RawJson* section : {&config.Observatory, &config.BurstObservatory}) {
    auto observatory = ParseJsonObject(section->Text);
    if (!observatory) continue;
    std::vector<std::string> selectors = TextsOf(At(*observatory, "subjectSelector"));
    if (selectors.empty()) continue;
    for (std::size_t i = 0, count = selectors.size(); i < count; ++i)
      selectors.push_back(PublicTwinOf(selectors[i]));
    (*observatory)["subjectSelector"] = json::value_from(selectors);
    section->Text = SortedJson(*observatory);
  }
}

}  // namespace core
