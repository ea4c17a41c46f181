// The steps that adjust single sections of the template. Each leaves a section of an unexpected shape
// unchanged.
#pragma once

#include "core/config/document.h"

namespace core {

// Redirects the core's access and error logs into `folder`, keeping the file names that the operator chose.
// There is no log where his path ends in none.
void ResolveXrayLogPaths(json::value& log, const std::string& folder);

// Keeps the core from replacing anything but the panel's geodata files by what it downloads. The variables in
// "env" could lead it to any folder.
void KeepDownloadsInPlace(Config& config);

// Enables the gRPC services that the panel calls, where it calls them.
void EnsureAPIServices(json::value& api);

// Enables the core's counters, without which no client would ever reach a quota.
void EnsureStats(RawJson& stats);

// Has the core count for the system and for every policy level. Creates the levels that are missing: 0, which
// the panel's clients have, and those of the template's own inbounds.
void EnsureStatsPolicy(json::value& policy, const std::vector<InboundConfig>& inbounds);

// Removes disabled rules, except the API rule, and strips the panel's own fields "enabled" and "comment" from
// the rest.
void StripDisabledRules(json::value& routing);

// Whether this is the rule that routes the inbound "api" to the core's API. Without it the panel can't reach
// the core.
bool IsApiRule(const json::value& rule);

// Whether the section combines a "script" with rules or a domain strategy, which the core refuses.
bool RoutingScriptRefused(const json::value& routing);

// Whether the section combines a "script" with settings that select servers or control fallback, which the
// core refuses.
bool DnsScriptRefused(const json::value& dns);

// Removes the section's "script" if `isRefused` returns true, and logs a warning under `name`.
void DropRefusedScript(json::value& section, std::string_view name, bool (*isRefused)(const json::value&));

}  // namespace core
