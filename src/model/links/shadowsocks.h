// Reads Shadowsocks links. Use ParseLink.
//
//   ss://METHOD:PASSWORD@HOST:PORT?query#remark
//
// The credentials may be in base64. In the legacy form, host and port are inside the base64 as well.
#pragma once

#include "model/links/result.h"

Result<ParseResult> ParseShadowsocks(std::string_view link);
