// Routing rules that the panel keeps in order in the operator's template. Each answers whether it changed the
// template, and leaves alone what is not of the expected shape.
#pragma once

#include "base/json.h"

namespace core {

// The rule that leads to the core's API stands first.
bool EnsureStatsRouting(json::value& config);

// DNS servers on private addresses stay reachable although a rule blocks those addresses: managed rules stand
// before it, for exactly the servers of the "dns" section.
bool EnsureDnsServerRouting(json::value& config);

// The core refuses the number 0 as "qType" of a DNS outbound's rule, but takes the text "0".
bool RewriteDNSOutboundQTypeZero(json::value& config);

}  // namespace core
