// Whose request it is when proxies stand in between. What they write into headers counts only when the other
// end of the connection is a trusted proxy.
//
// `trusted` lists addresses and CIDR prefixes, separated by commas; what can't be read is passed over.
#pragma once

#include "web/http.h"

namespace web {

bool IsTrustedProxy(std::string_view address, std::string_view trusted);

std::string ClientAddress(const Request& request, std::string_view trusted);  // "unknown" without any

}  // namespace web
