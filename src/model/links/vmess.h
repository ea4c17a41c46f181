// Reads VMess links, which are a JSON object in base64 rather than a URL. Use ParseLink.
#pragma once

#include "model/links/result.h"

Result<ParseResult> ParseVmess(std::string_view link);
