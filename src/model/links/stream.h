// Converts the parameters of a share link to the "streamSettings" of an outbound.
#pragma once

#include "base/json/json.h"
#include "model/links/url.h"

// Returns the transport, security and masks that the query describes, with defaults for what it omits. An
// unknown transport or security is kept for the core to judge. No parameter turns off the verification of
// certificates.
json::object StreamOfQuery(const LinkQuery& query, std::string_view defaultSecurity);

bool AllowsInsecure(const LinkQuery& query);

// Returns the items of a comma-separated text, or `fallback` if there are none.
json::array CommaArray(std::string_view text, json::array fallback = {});

// Each of these functions adds masks, which obfuscate the traffic, to the "finalmask" of an outbound's
// stream. They ignore parameters that they can't use.

// Applies "fm", the masks as JSON, and for mKCP the legacy "headerType" and "seed".
void ApplyFinalMask(json::object& stream, const LinkQuery& query);

// Applies Hysteria's obfuscation ("obfs") and port hopping ("mport"). What "fm" has set takes precedence.
void ApplyHysteria2Masks(json::object& stream, const LinkQuery& query);
