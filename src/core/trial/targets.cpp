#include "core/trial/targets.h"

#include "base/json_members.h"
#include "base/text.h"

namespace core {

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
  return missing;
}

}  // namespace core
