// The outbounds that the panel adds for itself. Balancers select outbounds by how their tags begin, so these
// begin like no other.
#pragma once

#include <string>
#include <string_view>

namespace core {

// Takes the core's own questions to DNS servers in private networks.
inline constexpr const char* DnsOutboundTag = "~dns";

// Returns the tag of a copy of the operator's outbound. `difference` tells what the copy has beside what he
// wrote; "" is an exact copy, which there is if the original is closed to private addresses.
std::string CopyOf(std::string_view tag, std::string_view difference);

// Returns the tag that the operator knows: of a copy, that of its original.
std::string_view OperatorsTag(std::string_view tag);

}  // namespace core
