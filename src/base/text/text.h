// Small string operations.
#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Removes white space, including Unicode's, from both ends.
std::string Trim(std::string_view text);

// Folds the case of ASCII letters only.
bool EqualIgnoringCase(std::string_view a, std::string_view b);

std::string LowerAscii(std::string_view text);

// Keeps empty parts, so "" yields one empty part.
std::vector<std::string> Split(std::string_view text, char separator);

// Return the parts between line breaks or white space, without empty ones. They point into the text.
std::vector<std::string_view> LinesOf(std::string_view text);
std::vector<std::string_view> WordsOf(std::string_view text);

// Splits at commas, trims the items and drops the empty ones.
std::vector<std::string> CommaList(std::string_view text);

std::string Join(const std::vector<std::string>& parts, std::string_view separator);

// Escapes control characters, so that the text can neither end a line nor begin one: whatever outsiders write
// into a name or an address stays within its record.
std::string OneLine(std::string_view text);

// Puts the text in double quotes and escapes quotes, backslashes and control characters. For citing user
// input in messages.
std::string Quoted(std::string_view text);

// Returns nullopt unless the whole text is a number that fits. A '-' is allowed, a '+' is not. Integers may
// have another base than 10.
template <class Number, class... Base>
std::optional<Number> ParseNumber(std::string_view text, Base... base) {
  Number number{};
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number, base...);
  return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}
inline std::optional<std::int64_t> ParseInteger(std::string_view text) {
  return ParseNumber<std::int64_t>(text);
}

// For example "1.50KB", in powers of 1024.
std::string FormatTraffic(std::int64_t bytes);

// Returns a typed or pasted value without the white space and the unseen marks for the direction of text that
// pasting and the keyboards of phones leave around it. A text of several lines stays as it is, as its first
// may be indented. Not for passwords.
std::string AsMeant(std::string_view text);

// Replaces each occurrence of the secret by "***".
inline void Redact(std::string& text, std::string_view secret) {
  if (secret.empty()) return;
  for (std::size_t at = 0; (at = text.find(secret, at)) != text.npos; at += 3)
    text.replace(at, secret.size(), "***");
}
