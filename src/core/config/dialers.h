// Outbounds that send their connections through other outbounds.
#pragma once

#include "base/json/json.h"

namespace core {

// Returns the tags of the outbounds through which this one reaches its server. Mostly it is one or none, but
// the download of XHTTP may take another way.
std::vector<std::string_view> DialersOf(const json::value& outbound);

}  // namespace core
