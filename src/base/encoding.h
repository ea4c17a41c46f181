// Bytes as text and back.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

std::string HexEncode(std::string_view bytes);  // lower case
Result<std::string> HexDecode(std::string_view text);

// Decoding takes exactly the given form, but skips line breaks.
enum class Base64 { Standard, Unpadded, Url, UrlUnpadded };
std::string Base64Encode(std::string_view bytes, Base64 form = Base64::Standard);
Result<std::string> Base64Decode(std::string_view text, Base64 form = Base64::Standard);
Result<std::string> Base64DecodeAny(std::string_view text);  // any of the forms

std::string UrlEncode(std::string_view text);  // blanks as "%20"
std::string UrlDecode(std::string_view text);  // "a%20b" is "a b"; a '%' without two digits stays

std::string EscapeHtml(std::string_view text);
