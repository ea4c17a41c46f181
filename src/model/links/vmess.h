// Reads VMess links, which are a JSON object in base64 rather than a URL. For outbounds, use ParseLink.
#pragma once

#include "model/links/result.h"

Result<ParseResult> ParseVmess(std::string_view link);

// Returns the object in a link, or nullopt if it has none or is no VMess link. More lenient about the base64
// than ParseVmess.
std::optional<json::object> VmessLinkMembers(std::string_view link);
