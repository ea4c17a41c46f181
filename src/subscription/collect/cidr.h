// Random addresses from a block, for hosts whose address is a CIDR prefix.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace subscription {

// Returns `count` distinct addresses (at least 1, at most 100), or all that the block has. Leaves out the
// network address and IPv4's broadcast address, unless the block has no others. Returns nothing if the text
// is not a block. An IPv6 block may have brackets.
std::vector<std::string> RandomIPsFromCIDR(std::string_view text, std::int64_t count);

}  // namespace subscription
