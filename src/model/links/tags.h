// Tags for outbounds that were read from share links.
#pragma once

#include <string>
#include <string_view>

// Keeps the letters and numbers of any script, in lower case, and joins their runs with "-". For example,
// "My Node (2)" becomes "my-node-2". The result may be empty.
std::string SlugRemark(std::string_view remark);

// Joins `prefix` and the remark's slug with "-". Uses `index` in place of an empty slug.
std::string SuggestTag(std::string_view prefix, std::string_view remark, std::size_t index);
