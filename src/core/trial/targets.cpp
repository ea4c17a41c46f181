/*
 * Checks the references between the parts of a template in two passes. The first compares the tags
 * that rules, balancers and outbounds name with the set of known ones; the second follows each
 * outbound's dialers to find circles. Both add to one list, so an outbound can appear in it more
 * than once.
 */
#include "core/trial/targets.h"

#include <map>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/config/outbounds.h"

namespace core {
namespace {

// Returns whether the outbound dials through itself, directly or through others. The core would open
// connections to itself until it has no memory left.
bool dialsItself(const json::value& outbound,
                 const std::map<std::string_view, std::vector<std::string_view>>& dialers) {
  // The list is both the queue and the record of what was visited: a tag is appended only if it
  // isn't there yet, so the loop ends even in a circle. If a dials b, b dials c and c dials a, the
  // way of a grows to b, c, a and it is reported. An outbound d that dials a isn't, as it only
  // leads into the circle.
  std::vector<std::string_view> way = DialersOf(outbound);
  for (std::size_t i = 0; i < way.size(); ++i) {
    if (way[i] == FindText(outbound, "tag")) return true;
    const auto next = dialers.find(way[i]);
    if (next == dialers.end()) continue;
    for (const std::string_view tag : next->second)
      if (!std::ranges::count(way, tag)) way.push_back(tag);
  }
  return false;
}

}  // namespace

std::vector<MissingTarget> FindMissingTargets(const json::value& configTemplate,
                                              const std::set<std::string, std::less<>>& outbounds) {
  // Trials::checkTargets compares the entries of two templates, so the place goes only into the
  // fault: an entry that has merely moved still counts as known.
  std::vector<MissingTarget> missing;
  const auto look = [&](const json::value& holder, const char* list, std::string_view place,
                        const auto& targetsOf) {
    std::size_t position = 0;
    for (const json::value& entry : Elements(holder, list)) {
      // Counts every entry, also those without a fault, so that the number is the index in the
      // template.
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
    // A rule that is off yields an empty target, which is skipped above.
    const bool isOff = At(rule, "enabled") == false;
    return Targets{isOff ? "" : FindText(rule, "outboundTag")};
  });
  look(routing, "balancers", "routing.balancers",
       [](const json::value& balancer) { return Targets{FindText(balancer, "fallbackTag")}; });
  look(configTemplate, "outbounds", "outbounds", DialersOf);
  std::map<std::string_view, std::vector<std::string_view>> dialers;
  // Of outbounds with the same tag, the first one's dialers are kept.
  for (const json::value& outbound : Elements(configTemplate, "outbounds"))
    dialers.emplace(FindText(outbound, "tag"), DialersOf(outbound));
  std::size_t position = 0;
  for (const json::value& outbound : Elements(configTemplate, "outbounds")) {
    const std::size_t at = position++;
    if (dialsItself(outbound, dialers))
      missing.push_back({SortedJson(outbound), fmt::format("outbound {} dials through itself (outbounds[{}])",
                                                           Quoted(FindText(outbound, "tag")), at)});
  }
  return missing;
}

}  // namespace core
