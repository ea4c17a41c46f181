// Texts in UTF-8 as characters. Bytes that are no UTF-8 stay as they are.
#pragma once

#include <string>
#include <string_view>

// How many bytes the first character takes, 0 when the text does not begin with one.
std::size_t CharacterSize(std::string_view text);

std::size_t CountCharacters(std::string_view text);

std::string LowerUnicode(std::string_view text);  // "ÄПΣ" is "äпσ"
std::string UpperUnicode(std::string_view text);  // only for short texts
