// Character operations on UTF-8 text. Invalid bytes are left unchanged.
#pragma once

#include <string>
#include <string_view>

// Returns the length in bytes of the first character, or 0 if the text is empty or starts with invalid UTF-8.
std::size_t CharacterSize(std::string_view text);

// Cuts the first character off the text and returns it, or one byte if the text starts with invalid UTF-8.
std::string_view TakeCharacter(std::string_view& text);

// Returns as many whole characters as fit into `size` bytes.
std::string_view FirstCharacters(std::string_view text, std::size_t size);

// `character` is valid UTF-8.
char32_t CodePointOf(std::string_view character);

// For example, 4 for "Анна".
std::int64_t CountCharacters(std::string_view text);

// Returns the length in UTF-16 units, in which Telegram and Discord limit texts: an emoji is 2.
std::size_t CountUnits(std::string_view text);

// Cuts the text to `limit` UTF-16 units.
std::string CutText(std::string_view text, std::size_t limit);

// For example, "ÄПΣ" becomes "äпσ".
std::string LowerUnicode(std::string_view text);

// Slow, as it scans the case table for each character: use it only for short texts.
std::string UpperUnicode(std::string_view text);
