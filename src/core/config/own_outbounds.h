// The outbounds and balancers that the panel adds for itself. Balancers select outbounds by how their tags
// begin, so these begin like no other.
#pragma once

#include <string>
#include <string_view>

namespace core {

// Takes the core's own questions to DNS servers in private networks.
inline constexpr const char* DnsOutboundTag = "tolvi-dns";

// Returns the tag of the copy of an outbound or balancer that reaches only public addresses.
std::string PublicTwinOf(std::string_view tag);

// Returns the tag of the copy of an outbound that reaches private addresses, too.
std::string PrivateTwinOf(std::string_view tag);

// Returns the tag that the operator knows: of a twin, that of its original.
std::string_view OperatorsTag(std::string_view tag);

}  // namespace core
