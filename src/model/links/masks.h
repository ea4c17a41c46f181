// The masks, which obfuscate the traffic, that a share link asks for. Each function adds to the "finalmask"
// of an outbound's stream, and ignores parameters that it can't use.
#pragma once

#include "base/json/json.h"
#include "model/links/url.h"

// Applies "fm", the masks as JSON, and for mKCP the legacy "headerType" and "seed".
void ApplyFinalMask(json::object& stream, const LinkQuery& query);

// Applies Hysteria's obfuscation ("obfs") and port hopping ("mport"). What "fm" has set takes precedence.
void ApplyHysteria2Masks(json::object& stream, const LinkQuery& query);
