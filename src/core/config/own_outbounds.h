// The outbounds that the panel and the core add to the operator's. Balancers select outbounds by how their
// tags begin, so these begin like no other, as "~:api" and "~c5d955d96e51:direct" do.
#pragma once

#include <string>
#include <string_view>

namespace core {

// Returns the tag of such an outbound. Of a copy of the operator's, `difference` tells what it has beside
// what he wrote; "" is an exact copy, which there is if the original is closed to private addresses.
std::string OwnTagOf(std::string_view tag, std::string_view difference = "");

// Returns the tag that the operator knows: of a copy, that of its original.
std::string_view OperatorsTag(std::string_view tag);

}  // namespace core
