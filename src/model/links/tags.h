// Tags for outbounds that were read from share links.
#pragma once

#include <string>
#include <string_view>

// Returns "sub3-my-node-2" for the prefix "sub3" and the remark "My Node (2)": keeps the letters and numbers
// of any script. If the remark has none, `index` stands in its place.
std::string SuggestTag(std::string_view prefix, std::string_view remark, std::size_t index);
