// Which members of a routing rule limit what it takes. A rule without any takes everything.
#pragma once

#include <string_view>

namespace core {

// Returns false for those that name the rule, its target or what happens beside it. "network" is a condition,
// although it may list both networks.
bool IsCondition(std::string_view member);

}  // namespace core
