// Removes from typed or pasted text what nobody sees.
#pragma once

#include <string>
#include <string_view>

// Returns the value without the white space and the unseen marks for the direction of text that pasting and
// the keyboards of phones leave around it. A text of several lines stays as it is, as its first may be
// indented. Not for passwords.
std::string AsMeant(std::string_view text);
