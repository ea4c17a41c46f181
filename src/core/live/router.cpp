#include "core/live/router.h"

#include <ranges>

#include "base/json/json_members.h"
#include "core/config/canonical.h"

namespace core {

// `rules_` and `balancers_` are what the core has. Plan writes what it is to have beside them, and Follow
// makes that the present. A plan that nobody follows is overwritten by the next one; only the tags that it
// gave to balancers stay taken.

// What the core was started with has the tags that WriteConfig gave it.
Router::Router(const RawJson& routing) {
  const json::object section = ParseJsonObject(routing.Text).value_or(json::object());
  planBalancers(section);
  planRules(section);
  rules_ = std::move(nextRules_);
  balancers_.Set(std::move(nextBalancers_));
}

RawJson Router::Plan(const RawJson& next) {
  const json::object section = ParseJsonObject(next.Text).value_or(json::object());
  json::array balancers = planBalancers(section);
  return {CompactJson({{"balancers", std::move(balancers)}, {"rules", planRules(section)}})};
}

json::array Router::planBalancers(const json::object& section) {
  json::array lacking;
  const auto balancers = balancers_.Lock();
  nextBalancers_.clear();
  for (json::value balancer : Elements(section, "balancers")) {
    json::object* members = balancer.if_object();
    if (!members) continue;
    const std::string name(TextOf(UnifyKey(*members, "tag")));
    std::string text = SortedJson(*members);
    const auto known = balancers->find(name);
    if (known != balancers->end() && known->second.Text == text) {
      nextBalancers_.insert(*known);
      continue;
    }
    const std::string tag = balancerTags_.Take(name);
    (*members)["tag"] = tag;
    nextBalancers_[name] = {std::move(text), tag};
    lacking.push_back(std::move(balancer));
  }
  return lacking;
}

// The core takes new rules only behind all others. So those stay that come first in the new order, and in the
// same order now; once the others are gone, the new ones follow them.
json::array Router::planRules(const json::object& section) {
  json::array lacking;
  nextRules_.clear();
  unwantedRules_.clear();
  ruleTags_.Taken.clear();
  for (const Piece& rule : rules_) ruleTags_.Taken.insert(rule.Tag);
  auto place = rules_.begin();
  const auto skipTo = [&](auto found) {
    for (; place != found; ++place) unwantedRules_.push_back(place->Tag);
  };
  for (json::value rule : Elements(section, "rules")) {
    json::object* members = rule.if_object();
    if (!members) continue;
    if (json::value* balancer = UnifyKey(*members, "balancerTag"))
      if (const auto known = nextBalancers_.find(std::string(TextOf(balancer)));
          known != nextBalancers_.end())
        *balancer = known->second.Tag;
    std::string text = SortedJson(*members);
    const auto same = std::ranges::find(place, rules_.end(), text, &Piece::Text);
    if (lacking.empty() && same != rules_.end()) {
      skipTo(same);
      nextRules_.push_back(*place++);
      continue;
    }
    nextRules_.push_back({std::move(text), TagRule(*members, ruleTags_)});
    lacking.push_back(std::move(rule));
  }
  skipTo(rules_.end());
  return lacking;
}

// The last rule goes first: each connection is then decided by the old rules or by the new ones.
Result<void> Router::Follow(CoreApi& api, const Built& lacking, const std::function<void()>& added) {
  TRY(api.AddRules(lacking));
  rules_ = std::move(nextRules_);
  balancers_.Set(std::move(nextBalancers_));
  added();
  for (const std::string& tag : std::views::reverse(unwantedRules_)) TRY(api.RemoveRule(tag));
  return {};
}

std::string Router::BalancerTag(const std::string& balancer) const {
  const auto balancers = balancers_.Lock();
  const auto known = balancers->find(balancer);
  return known == balancers->end() ? balancer : known->second.Tag;
}

}  // namespace core
