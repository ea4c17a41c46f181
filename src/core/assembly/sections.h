// Repairs of single sections of the operator's template. Each leaves alone what is not of the expected shape.
#pragma once

#include "base/json.h"

namespace core {

// The core's log files go into the panel's folder, under the names that the operator chose.
void ResolveXrayLogPaths(json::value& log, const std::string& folder);

void EnsureAPIServices(json::value& api);  // those that the panel calls
void EnsureStatsPolicy(json::value& policy);  // every level counts who is online

// Takes out the rules that are switched off, and the panel's own notes on the others.
void StripDisabledRules(json::value& routing);

// The rule that leads to the core's API, without which the panel can't reach the core.
bool IsApiRule(const json::value& rule);

// The core refuses a "script" beside other settings of its section.
bool RoutingScriptRefused(const json::value& routing);
bool DnsScriptRefused(const json::value& dns);
void DropRefusedScript(json::value& section, std::string_view name, bool (*isRefused)(const json::value&));

}  // namespace core
