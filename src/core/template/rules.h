// Maintains the rules in the template that the panel depends on. Each function returns whether it changed the
// template, and leaves one of an unexpected shape unchanged.
#pragma once

#include "base/json/json.h"

namespace core {

// Moves the rule that leads to the core's API to the front, creating it if it is missing.
bool EnsureStatsRouting(json::value& config);

// Keeps DNS servers with private addresses reachable when a rule blocks "geoip:private", by maintaining rules
// ahead of it that allow exactly the servers of the "dns" section.
bool EnsureDnsServerRouting(json::value& config);

// Rewrites "qType": 0 in the rules of DNS outbounds as the string "0", because the core refuses the number.
bool RewriteDNSOutboundQTypeZero(json::value& config);

}  // namespace core
