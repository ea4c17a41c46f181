// Reads the share links that are ordinary URLs. Use ParseLink.
#pragma once

#include "model/links/result.h"

Result<ParseResult> ParseVless(std::string_view link);
Result<ParseResult> ParseTrojan(std::string_view link);
Result<ParseResult> ParseHysteria2(std::string_view link);
Result<ParseResult> ParseWireguard(std::string_view link);
