// The forms of share links, one for each protocol. For outbounds, use ParseLink (model/links/reader.h).
#pragma once

#include "model/links/reader.h"

// Ordinary URLs.
Result<ParseResult> ParseVless(std::string_view link);
Result<ParseResult> ParseTrojan(std::string_view link);
Result<ParseResult> ParseHysteria2(std::string_view link);
Result<ParseResult> ParseWireguard(std::string_view link);

// Reads ss://METHOD:PASSWORD@HOST:PORT?query#remark. The credentials may be in base64. In the legacy form,
// host and port are inside the base64 as well.
Result<ParseResult> ParseShadowsocks(std::string_view link);

// Reads a JSON object in base64.
Result<ParseResult> ParseVmess(std::string_view link);

// Returns the object in a VMess link, or nullopt if it has none or is another link. More lenient about the
// base64 than ParseVmess.
std::optional<json::object> VmessLinkMembers(std::string_view link);
