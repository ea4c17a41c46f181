// Small operations on texts.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

std::string Trim(std::string_view text);  // without the white space at both ends, also that of Unicode
bool EqualIgnoringCase(std::string_view a, std::string_view b);  // ASCII letters only
std::string LowerAscii(std::string_view text);
std::vector<std::string> Split(std::string_view text, char separator);  // "" gives one empty part
std::vector<std::string> CommaList(std::string_view text);  // its items, trimmed; none is empty
std::string Join(const std::vector<std::string>& parts, std::string_view separator);

// In double quotes, as messages name what somebody typed: quotes, backslashes and control characters escaped.
std::string Quoted(std::string_view text);

std::optional<std::int64_t> ParseInteger(std::string_view text);  // all of the text, in decimal digits

std::string FormatTraffic(std::int64_t bytes);  // "1.50KB"
