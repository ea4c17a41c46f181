#include "core/trial/targets.h"

#include <map>

#include "base/json_members.h"
#include "base/text.h"

namespace core {
namespace {

// Returns the outbound through which this one dials, or "".
std::string_view wayOf(const json::value& outbound) {
  const std::string_view dialer = FindText(At(At(outbound, "streamSettings"), "sockopt"), "dialerProxy");
  return dialer.empty() ? FindText(At(outbound, "proxySettings"), "tag") : dialer;
}

// Returns whether the outbound dials through itself, directly or through others. The core would open
// connections to itself until it has no memory left.
bool dialsItself(const json::value& outbound, const std::map<std::string_view, std::string_view>& ways) {
  const std::string_view tag = FindText(outbound, "tag");
  std::string_view next = wayOf(outbound);
  for (std::size_t steps = 0; steps <= ways.size() && !next.empty(); ++steps) {
    if (next == tag) return true;
    const auto way = ways.find(next);
    next = way == ways.end() ? "" : way->second;
  }
  return false;
}

}  // namespace

std::vector<MissingTarget> FindMissingTargets(const json::value& configTemplate,
                                              const std::set<std::string, std::less<>>& outbounds) {
  std::vector<MissingTarget> missing;
  const auto look = [&](const json::value& holder, const char* list, std::string_view place,
                        const auto& targetsOf) {
    std::size_t position = 0;
    for (const json::value& entry : Elements(holder, list)) {
      const std::size_t at = position++;
      for (const std::string_view target : targetsOf(entry))
        if (!target.empty() && !outbounds.contains(target))
          missing.push_back({SortedJson(entry),
                             fmt::format("there is no outbound {} ({}[{}])", Quoted(target), place, at)});
    }
  };
  using Targets = std::vector<std::string_view>;
  const json::value& routing = At(configTemplate, "routing");
  look(routing, "rules", "routing.rules", [](const json::value& rule) {
    const bool isOff = At(rule, "enabled") == false;
    return Targets{isOff ? "" : FindText(rule, "outboundTag")};
  });
  look(routing, "balancers", "routing.balancers",
       [](const json::value& balancer) { return Targets{FindText(balancer, "fallbackTag")}; });
  look(configTemplate, "outbounds", "outbounds", [](const json::value& outbound) {
    return Targets{FindText(At(outbound, "proxySettings"), "tag"),
                   FindText(At(At(outbound, "streamSettings"), "sockopt"), "dialerProxy")};
  });
  std::map<std::string_view, std::string_view> ways;
  for (const json::value& outbound : Elements(configTemplate, "outbounds"))
    ways.emplace(FindText(outbound, "tag"), wayOf(outbound));
  std::size_t position = 0;
  for (const json::value& outbound : Elements(configTemplate, "outbounds")) {
    const std::size_t at = position++;
    if (dialsItself(outbound, ways))
      missing.push_back({SortedJson(outbound), fmt::format("outbound {} dials through itself (outbounds[{}])",
                                                           Quoted(FindText(outbound, "tag")), at)});
  }
  return missing;
}

}  // namespace core
