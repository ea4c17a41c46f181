// JSON as people write it for the core, whose own reader allows comments: "//" and "#" up to the end of a
// line, and "/* */".
#pragma once

#include <string>
#include <string_view>

// Replaces comments by blanks, so that every other character keeps its line and column.
std::string WithoutComments(std::string_view text);
