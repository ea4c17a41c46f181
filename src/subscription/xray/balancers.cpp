/*
 * Builds a client configuration in which the core picks among several outbounds by itself.
 * BuildBalancerConfig copies the candidates that belong to the balancer's inbounds, tags the
 * copies with a prefix made from the balancer's id, and has the core select by that prefix.
 * Configuration puts the copies into the frame, after which the rules that pointed at "proxy" are
 * turned to the balancer. ObservatoryConfig prepares the probe settings separately, so that one
 * result can serve many balancers.
 */
#include "subscription/xray/balancers.h"

#include "base/json/fields.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/time/duration.h"
#include "subscription/xray/client_template.h"

namespace subscription {
namespace {

// Both the balancer and the rules that lead to it use this tag, so the two must stay equal. A
// configuration holds one balancer, so a fixed name can't clash.
constexpr const char* balancerTag = "balancer";

// Serves both for what the setting gives and for what is kept of it. The initial values here are
// the defaults that an unusable value falls back to.
struct Observatory {
  std::string Destination = "https://www.gstatic.com/generate_204";
  std::string Connectivity;
  std::string Interval = "1m";
  std::int64_t Sampling = 2;
  std::string Timeout = "5s";
  std::string HTTPMethod = "HEAD";

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Observatory::Destination>("destination"), Key<&Observatory::Connectivity>("connectivity"),
        Key<&Observatory::Interval>("interval"),       Key<&Observatory::Sampling>("sampling"),
        Key<&Observatory::Timeout>("timeout"),         Key<&Observatory::HTTPMethod>("httpMethod"),
    };
    return fields;
  }
};

// Checks the scheme alone, in any letter case: "HTTPS:" passes, "ftp:" or a bare host name
// doesn't.
bool validProbeURL(std::string_view text) {
  const std::string url = LowerAscii(text);
  return url.starts_with("http:") || url.starts_with("https:");
}

bool validDuration(std::string_view text) { return ParseDuration(text).has_value(); }

// Leaves the default in `value` unless the given text is valid. An empty text counts as not given
// and brings no warning. Connectivity has no default, which is when the warning says "(skip)".
void take(const char* name, const std::string& given, bool (*isValid)(std::string_view), std::string& value) {
  if (given.empty()) return;
  if (isValid(given)) value = given;
  else
    logger::Warning("subJsonObservatory: invalid {} {}, keeping default {}", name, Quoted(given),
                    value.empty() ? "(skip)" : Quoted(value));
}

Observatory readObservatory(const std::string& setting) {
  Observatory kept;
  if (setting.empty()) return kept;
  const auto given = FromJson<Observatory>(setting);
  // Unreadable JSON costs the whole setting, whereas a bad field further down costs that field
  // alone.
  if (logger::WarnIfFailed(given, "subJsonObservatory: invalid JSON {}, using defaults", Quoted(setting)))
    return kept;
  take("destination", given->Destination, validProbeURL, kept.Destination);
  take("connectivity", given->Connectivity, validProbeURL, kept.Connectivity);
  take("interval", given->Interval, validDuration, kept.Interval);
  take("timeout", given->Timeout, validDuration, kept.Timeout);
  // These two fall back without a warning. A sampling of 0 or less stays 2, and a method other
  // than exactly "GET" stays "HEAD".
  if (given->Sampling > 0) kept.Sampling = given->Sampling;
  if (given->HTTPMethod == "GET") kept.HTTPMethod = "GET";
  return kept;
}

struct Members {
  json::array Outbounds;
  json::array Costs;
  bool HasWeight = false;
};

// Keeps the order of the candidates. An inbound with several endpoints gives several members. For
// balancer 3, two VLESS candidates and a Trojan one become "bal-3-vless", "bal-3-vless-2" and
// "bal-3-trojan".
Members membersOf(const SubBalancer& balancer, const std::vector<BalancerCandidate>& candidates,
                  const std::string& prefix) {
  Members members;
  std::map<std::string_view, int> counts;  // by protocol
  for (const auto& [inboundId, outbound] : candidates) {
    if (std::ranges::count(balancer.InboundIds, inboundId) == 0) continue;
    const std::string_view protocol = FindText(*outbound, "protocol");
    const int number = ++counts[protocol];
    const std::string tag = prefix + std::string(protocol) + (number > 1 ? fmt::format("-{}", number) : "");
    // Retags the copy. The candidate belongs to a configuration that still needs its own tag.
    members.Outbounds.emplace_back(*outbound).get_object()["tag"] = tag;

    const auto weight = balancer.MemberWeights.find(inboundId);
    // A weight of zero or less counts as none, and the member then costs 1.0 like any other
    // without a weight.
    const bool hasWeight = weight != balancer.MemberWeights.end() && weight->second > 0;
    members.HasWeight |= hasWeight;
    // Without the anchors, the cost for "bal-3-vless" would match "bal-3-vless-2" as well.
    members.Costs.push_back(json::object{
        {"regexp", true}, {"match", "^" + tag + "$"}, {"value", hasWeight ? weight->second : 1.0}});
  }
  return members;
}

// The members no longer carry the tag "proxy", so a rule that still named it would miss them.
// Rules with other targets, such as "direct", stay as they are.
void routeToBalancer(json::object& routing, json::object balancer) {
  for (json::value& rule : Elements(routing, "rules"))
    if (FindText(rule, "outboundTag") == "proxy") {
      rule.get_object().erase("outboundTag");
      rule.get_object()["balancerTag"] = balancerTag;
    }
  routing["balancers"] = json::array({std::move(balancer)});
}

}  // namespace

json::object ObservatoryConfig(const std::string& setting) {
  return ParseJsonObject(ToJson(readObservatory(setting)).Text).value();
}

std::optional<json::object> BuildBalancerConfig(const SubBalancer& balancer,
                                                const std::vector<BalancerCandidate>& candidates,
                                                const json::object& frame, const json::object& observatory) {
  // The selector matches by prefix, so the closing hyphen matters: "bal-1-" doesn't match the
  // members of balancer 12.
  const std::string prefix = fmt::format("bal-{}-", balancer.Id);
  Members members = membersOf(balancer, candidates, prefix);
  if (members.Outbounds.empty()) return std::nullopt;

  const json::array selector(1, json::value(prefix));
  json::object strategy{{"type", balancer.Strategy}};
  if (balancer.Strategy == "leastLoad" && members.HasWeight)
    strategy["settings"] = json::object{{"costs", std::move(members.Costs)}};
  json::object chooser{{"tag", balancerTag}, {"selector", selector}, {"strategy", std::move(strategy)}};
  // Read the tag before the next statement, which moves the outbounds away.
  if (Measures(balancer.Strategy)) chooser["fallbackTag"] = members.Outbounds.front().at("tag");

  json::object configuration = Configuration(frame, balancer.Remark, std::move(members.Outbounds));
  routeToBalancer(configuration.at("routing").as_object(), std::move(chooser));
  if (Measures(balancer.Strategy))
    configuration["burstObservatory"] =
        json::object{{"subjectSelector", selector}, {"pingConfig", observatory}};
  return configuration;
}

}  // namespace subscription
