// Changes of the template that the panel makes by itself. Each function returns whether it changed the
// template, and leaves one of an unexpected shape unchanged.
#pragma once

#include <map>

#include "base/json/json.h"

namespace core {

// Moves the rule that leads to the core's API to the front, creating it if it is missing.
bool EnsureStatsRouting(json::value& config);

// Keeps DNS servers with private addresses reachable when a rule blocks "geoip:private", by maintaining rules
// ahead of it that allow exactly the servers of the "dns" section.
bool EnsureDnsServerRouting(json::value& config);

// Rewrites "qType": 0 in the rules of DNS outbounds as the string "0", because the core refuses the number.
bool RewriteDNSOutboundQTypeZero(json::value& config);

// Inbounds are named in routing rules and loopback outbounds.
bool RenameInboundTag(json::value& config, std::string_view from, std::string_view to);

// A rule that names no other inbound is deleted, whatever other conditions it has: without a tag it would
// apply to every inbound.
bool RemoveInboundTag(json::value& config, std::string_view tag);

// Renames a client in the rules that name him by his email.
bool RenameUser(json::value& config, std::string_view from, std::string_view to);

// Updates the outbound "warp": sets the private key from `data`, and the addresses, client id and peer from
// `registration`, the response of the WARP service. Keeps what the response lacks. Returns false if there is
// no such outbound.
bool ApplyWarp(json::value& config, const std::map<std::string, std::string>& data,
               const json::value& registration);

}  // namespace core
