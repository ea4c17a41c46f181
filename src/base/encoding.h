// Bytes as text and back.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

std::string HexEncode(std::string_view bytes);  // lower case
Result<std::string> HexDecode(std::string_view text);

enum class Base64 { Standard, Url, UrlUnpadded };
std::string Base64Encode(std::string_view bytes, Base64 form = Base64::Standard);
Result<std::string> Base64Decode(std::string_view text, Base64 form = Base64::Standard);

std::string UrlEncode(std::string_view text);  // blanks as "%20"
std::string UrlDecode(std::string_view text);  // "a%20b" is "a b"; a '%' without two digits stays

std::string EscapeHtml(std::string_view text);

// One zstd frame. A result above the limit fails.
std::string Compress(std::string_view bytes);
Result<std::string> Decompress(std::string_view frame, std::size_t limit);
std::string GzipCompress(std::string_view bytes);
