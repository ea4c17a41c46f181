// What mihomo refuses in the routing sections of a Clash document. For one fault it refuses the whole
// document.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace subscription {

// The targets that every Clash document knows.
inline constexpr std::string_view ClashBuiltInTargets[] = {
    "DIRECT", "REJECT", "REJECT-DROP", "REJECT-TINYGIF", "PASS", "COMPATIBLE", "GLOBAL"};

// Returns the parts between a rule's commas, without the blanks around them.
std::vector<std::string> ClashRuleFields(std::string_view rule);

// Returns the position of the rule's target, or 0 if the rule has none.
std::size_t ClashTargetPosition(const std::vector<std::string>& fields);

// Fails for the first fault in the groups, rule providers and rules, or a usual slip in another section, and
// names the place. Doesn't know which lists an app's geofiles have.
Result<void> ValidateClashRouteGraph(const json::object& document);

}  // namespace subscription
