// Which members of a routing rule limit what it takes. A rule without any takes everything.
#pragma once

#include "base/json/json.h"

namespace core {

// Returns false for those that name the rule, its target or what happens beside it. "network" is a condition,
// although it may list both networks.
bool IsCondition(std::string_view member);

// Returns what a rule names as its "port", such as "443" and "8000-8080".
std::vector<std::string> PortsOf(const json::value& rule);

}  // namespace core
