// What a node says, as this panel stores and shows it.
#pragma once

#include <string>
#include <string_view>

namespace runtime {

// Returns the text without NUL characters and invalid UTF-8, so that any database stores it, and cut to 2,000
// bytes, as pages may get it every few seconds.
std::string Presentable(std::string_view text);

}  // namespace runtime
