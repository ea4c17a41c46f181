// Text encodings: hex, base64, percent-encoding and HTML escapes.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// Uses lower-case digits.
std::string HexEncode(std::string_view bytes);

Result<std::string> HexDecode(std::string_view text);

enum class Base64 { Standard, Unpadded, Url, UrlUnpadded };
std::string Base64Encode(std::string_view bytes, Base64 form = Base64::Standard);

// Accepts only the alphabet and padding of `form`. Line breaks are skipped.
Result<std::string> Base64Decode(std::string_view text, Base64 form = Base64::Standard);

// Accepts either alphabet, with or without padding.
Result<std::string> Base64DecodeAny(std::string_view text);

// Percent-encodes everything but letters, digits and "-_.~". A space becomes "%20".
std::string UrlEncode(std::string_view text);

// Decodes percent escapes. A '+' is kept, and so is a '%' that is not followed by two hex digits.
std::string UrlDecode(std::string_view text);

std::string EscapeHtml(std::string_view text);
