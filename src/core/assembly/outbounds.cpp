#include "core/assembly/outbounds.h"

#include <set>

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/assembly/outbound_config.h"
#include "core/config/canonical.h"
#include "core/config/conditions.h"
#include "core/config/egress_bridge.h"
#include "core/config/outbounds.h"
#include "core/config/own_outbounds.h"

namespace core {
namespace {

bool isXDrive(const json::value& outbound) {
  const json::object* stream = FindObject(outbound, "streamSettings");
  return stream && FindText(*stream, "network") == "xdrive";
}

// Returns the ports of the API and the metrics, in the form of a rule.
std::string portsOf(const RawJson& metricsSection, const std::vector<InboundConfig>& inbounds) {
  const std::string metrics(FindText(ParseJson(metricsSection.Text).value_or(nullptr), "listen"));
  std::vector<std::int64_t> ports{ParseInteger(metrics.substr(metrics.rfind(':') + 1)).value_or(0)};
  for (const InboundConfig& inbound : inbounds)
    if (inbound.Tag == "api") ports.push_back(inbound.Port);
  std::erase_if(ports, [](std::int64_t port) { return port < 1 || port > 65535; });
  std::vector<std::string> texts;
  for (const std::int64_t port : ports) texts.push_back(std::to_string(port));
  return Join(texts, ",");
}

std::string bridgePortsOf(const std::vector<InboundConfig>& inbounds) {
  std::vector<std::string> ports;
  for (const InboundConfig& inbound : inbounds)
    if (IsEgress(inbound)) ports.push_back(std::to_string(inbound.Port));
  return Join(ports, ",");
}

json::object blocking(const std::string& ports) {
  return {
      {"action", "block"},
      {"ip", json::array{"0.0.0.0/8", "127.0.0.0/8", "::/127"}},  // "::" leads to this machine too
      {"port", ports},
  };
}

// Whether the rule names each of its ports by itself, and not within a range. The core takes 0 for any.
bool namesSinglePorts(const json::value& rule) {
  const std::vector<std::string> ports = PortsOf(rule);
  return !ports.empty() &&
         std::ranges::all_of(ports, [](auto& port) { return ParseInteger(port).value_or(0) > 0; });
}

// Whether the rule keeps everybody from all ports of this machine.
bool closesLoopback(const json::value& rule) {
  return FindText(rule, "action") == "block" && At(rule, "port").is_null() && At(rule, "network").is_null() &&
         std::ranges::any_of(TextsOf(At(rule, "ip")), [](const std::string& range) {
           return range == "geoip:private" || range == "127.0.0.0/8";
         });
}

// Replaces what would also select outbounds that aren't the operator's by the tags of his.
void selectOperators(json::value& selector, const json::value& outbounds) {
  const json::array* const list = selector.if_array();
  const bool selectsAll = selector == "" || (list && std::ranges::count(*list, json::value("")));
  const std::vector<std::string> starts = selectsAll ? std::vector<std::string>{""} : TextsOf(selector);
  const auto maySelectOwn = [](const std::string& start) { return start.empty() || start.starts_with('~'); };
  if (!outbounds.is_array() || std::ranges::none_of(starts, maySelectOwn)) return;
  std::vector<std::string> selectors{"~none"};  // the core takes no empty list
  for (const std::string& start : starts) {
    if (!maySelectOwn(start)) selectors.push_back(start);
    else
      for (const json::value& outbound : outbounds.get_array())
        if (const std::string_view tag = FindText(outbound, "tag");
            tag.starts_with(start) && OperatorsTag(tag) == tag)
          selectors.emplace_back(tag);
  }
  selector = json::value_from(selectors);
}

}  // namespace

void LeaveOutOutbounds(Draft& draft, RefusedOutbounds outbounds) {
  json::array* list = draft.Outbounds.if_array();
  if (!list || list->empty() || outbounds.empty()) return;
  const auto isLeftOut = [&](const json::value& outbound) {
    return std::ranges::find(outbounds, FindText(outbound, "tag"), &RefusedPart::Tag) != outbounds.end();
  };
  if (json::value& first = list->front(); isLeftOut(first))
    first = {{"tag", FindText(first, "tag")}, {"protocol", "blackhole"}};
  list->erase(std::remove_if(list->begin() + 1, list->end(), isLeftOut), list->end());
  std::ranges::move(outbounds, std::back_inserter(draft.Rest.LeftOutOutbounds));
}

void LeaveOutTunnels(Draft& draft, store::Lead lead) {
  const bool leads = store::Leads(lead);
  RefusedOutbounds tunnels;
  if (const json::array* list = draft.Outbounds.if_array())
    for (const json::value& outbound : *list) {
      const bool hasKey = !IsTunnelWithoutKey(outbound);
      if (!IsTunnel(outbound) || (leads && hasKey)) continue;
      tunnels.push_back({std::string(FindText(outbound, "tag")),
                         hasKey ? "the panel whose copy this is may use it" : "it has no private key"});
    }
  LeaveOutOutbounds(draft, std::move(tunnels));
}

void ConvertOutbounds(json::value& outbounds) {
  if (json::array* list = outbounds.if_array())
    for (json::value& outbound : *list) outbound = OutboundForCore(std::move(outbound));
}

void TagAllOutbounds(json::value& outbounds) {
  json::array* list = outbounds.if_array();
  if (!list) return;
  int count = 0;
  for (json::value& outbound : *list)
    if (json::object* members = outbound.if_object(); members && TextOf(UnifyKey(*members, "tag")).empty())
      (*members)["tag"] = fmt::format("tolvi-untagged-{}", ++count);
}

void DropXDriveOutboundsRefusedByCore(Draft& draft, Loader& loader) {
  std::vector<std::string> tags;
  std::vector<RawJson> questions;
  if (const json::array* list = draft.Outbounds.if_array())
    for (const json::value& outbound : *list) {
      if (!isXDrive(outbound)) continue;
      tags.emplace_back(FindText(outbound, "tag"));
      questions.push_back({SortedJson(outbound)});
    }
  if (questions.empty()) return;
  const std::vector<Result<void>> verdicts = loader.ValidateOutbounds(questions);
  RefusedOutbounds refused;
  for (std::size_t i = 0; i < tags.size(); ++i)
    if (!verdicts[i]) refused.push_back({tags[i], verdicts[i].error().Text});
  LeaveOutOutbounds(draft, std::move(refused));
}

int RemoveTakenTags(SubscriptionOutbounds& subscriptions, const json::value& own) {
  std::set<std::string, std::less<>> taken;
  if (const json::array* list = own.if_array())
    for (const json::value& outbound : *list) taken.emplace(FindText(outbound, "tag"));
  const auto isTaken = [&](const json::value& outbound) {
    const std::string_view tag = FindText(outbound, "tag");
    return !tag.empty() && !taken.emplace(tag).second;
  };
  std::size_t count = 0;
  for (auto* list : {&subscriptions.First, &subscriptions.Last}) count += std::erase_if(*list, isTaken);
  return static_cast<int>(count);
}

void MergeSubscriptionOutbounds(json::value& outbounds, SubscriptionOutbounds subscriptions) {
  if (subscriptions.First.empty() && subscriptions.Last.empty()) return;
  if (outbounds.is_null()) outbounds = json::array();
  if (!outbounds.is_array()) return;
  if (const int count = RemoveTakenTags(subscriptions, outbounds))
    logger::Warning("{} outbounds of subscriptions are not used, as their tags are taken", count);
  json::array& list = outbounds.get_array();
  list.insert(list.begin(), subscriptions.First.begin(), subscriptions.First.end());
  list.insert(list.end(), subscriptions.Last.begin(), subscriptions.Last.end());
}

void HideCorePorts(Draft& draft) {
  json::array* outbounds = draft.Outbounds.if_array();
  const std::string ports = portsOf(draft.Rest.Metrics, draft.Inbounds);
  if (!outbounds || ports.empty()) return;
  const std::string bridges = bridgePortsOf(draft.Inbounds);
  for (json::value& outbound : *outbounds) {
    if (!EqualIgnoringCase(FindText(outbound, "protocol"), "freedom")) continue;
    json::object& settings = EnsureObject(outbound.get_object(), "settings");
    json::value& rules = settings["finalRules"];
    if (!rules.is_array()) rules = json::array();
    json::array& list = rules.get_array();
    auto place = std::ranges::find_if_not(list, namesSinglePorts);
    // An outbound that is closed anyway, as the built-in one is, need not change with each new bridge.
    const bool isClosed = place != list.end() && closesLoopback(*place);
    place = list.insert(place, blocking(ports));
    if (!isClosed && !bridges.empty()) list.insert(place, blocking(bridges));
  }
}

void HideFromBalancers(Draft& draft) {
  json::value metrics = ParseJson(draft.Rest.Metrics.Text).value_or(nullptr);
  for (json::value* section : {&draft.API, &metrics}) {
    if (!section->is_object()) continue;
    const std::string tag(FindText(*section, "tag"));
    section->get_object()["tag"] = OwnTagOf(tag);
    for (json::value& rule : Elements(draft.Routing, "rules"))
      if (!tag.empty() && FindText(rule, "outboundTag") == tag)
        rule.get_object()["outboundTag"] = OwnTagOf(tag);
  }
  if (metrics.is_object()) draft.Rest.Metrics.Text = SortedJson(metrics);

  for (json::value& balancer : Elements(draft.Routing, "balancers"))
    if (balancer.is_object()) selectOperators(balancer.get_object()["selector"], draft.Outbounds);
}

std::string CorePorts(const Config& config) { return portsOf(config.Metrics, config.InboundConfigs); }

void HideMovedPorts(Config& config, const std::string& hidden) {
  const std::string ports = CorePorts(config);
  if (ports == hidden) return;
  json::value outbounds = ParseJson(config.OutboundConfigs.Text).value_or(nullptr);
  if (!outbounds.is_array()) return;
  for (json::value& outbound : outbounds.get_array())
    if (json::object* settings = FindObject(outbound, "settings"))
      if (json::array* rules = FindArray(*settings, "finalRules"))
        std::ranges::replace(*rules, json::value(blocking(hidden)), json::value(blocking(ports)));
  config.OutboundConfigs = {SortedJson(std::move(outbounds))};
}

}  // namespace core
