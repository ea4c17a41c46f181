#include "core/assembly/public_twins.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/config/own_outbounds.h"

namespace core {
namespace {

const json::value* findBalancer(const Draft& draft, std::string_view tag) {
  for (const json::value& balancer : Elements(draft.Routing, "balancers"))
    if (FindText(balancer, "tag") == tag) return &balancer;
  return nullptr;
}

bool isPrivateWay(const json::value& outbound) {
  const json::value& settings = At(outbound, "settings");
  if (!LoopbackTagOf(outbound).empty()) return true;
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
  const std::string strategy = LowerAscii(FindText(At(balancer, "strategy"), "type"));
  if (strategy != "leastping" && strategy != "leastload") return std::nullopt;
  return std::string(FindText(firstOutbound, "tag"));
}

}  // namespace

// Written out, as "geoip:private" needs a data file, without which the core wouldn't start.
json::object OnlyPublicAddresses() {
  const json::object block{
      {"action", "block"},
      {"ip", json::array{"0.0.0.0/8", "10.0.0.0/8", "100.64.0.0/10", "127.0.0.0/8", "169.254.0.0/16",
                         "172.16.0.0/12", "192.168.0.0/16", "::/127", "fc00::/7", "fe80::/10"}}};
  return {{"finalRules", json::array{block, json::object{{"action", "allow"}}}}};
}

std::string_view LoopbackTagOf(const json::value& outbound) {
  return EqualIgnoringCase(FindText(outbound, "protocol"), "loopback")
             ? FindText(At(outbound, "settings"), "inboundTag")
             : "";
}

std::string AddPublicOutbound(Draft& draft, std::string_view tag) {
  const json::value* const outbound = draft.FindOutbound(tag);
  if (!outbound || !isPrivateWay(*outbound)) return "";
  std::string twinTag = PublicTwinOf(tag);
  if (draft.FindOutbound(twinTag)) return twinTag;
  json::object twin = outbound->get_object();
  twin["tag"] = twinTag;
  json::object& settings = EnsureObject(twin, "settings");
  if (const std::string_view back = LoopbackTagOf(*outbound); !back.empty())
    settings["inboundTag"] = PublicTwinOf(back);
  else settings["finalRules"] = OnlyPublicAddresses().at("finalRules");
  draft.Outbounds.get_array().push_back(std::move(twin));
  return twinTag;
}

std::string AddPublicBalancer(Draft& draft, std::string_view tag) {
  const json::value* const balancer = findBalancer(draft, tag);
  if (!balancer) return "";
  std::string twinTag = PublicTwinOf(tag);
  if (findBalancer(draft, twinTag)) return twinTag;

  const json::array& outbounds = draft.Outbounds.get_array();
  std::vector<std::string> privateWays, chosen;
  for (const json::value& outbound : outbounds) {
    std::string one(FindText(outbound, "tag"));
    if (isPrivateWay(outbound)) privateWays.push_back(one);
    if (selects(*balancer, one)) chosen.push_back(std::move(one));
  }
  if (privateWays.empty()) return "";
  json::object twin = balancer->get_object();
  twin["tag"] = twinTag;
  if (std::ranges::find_first_of(chosen, privateWays) != chosen.end()) {
    for (std::string& one : chosen) {
      if (std::ranges::count(privateWays, one)) one = PublicTwinOf(one);
      else if (std::ranges::any_of(privateWays, [&](const auto& way) { return way.starts_with(one); }))
        return "";
    }
    twin["selector"] = json::value_from(chosen);
  }
  if (const auto lastResort = lastResortOf(*balancer, outbounds.front());
      lastResort && std::ranges::count(privateWays, *lastResort))
    twin["fallbackTag"] = PublicTwinOf(*lastResort);
  for (const std::string& way : privateWays) AddPublicOutbound(draft, way);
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
