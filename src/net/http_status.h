// The usual names of HTTP statuses, which HTTP/2 doesn't send.
#pragma once

#include <string>

namespace net {

// Returns a text such as "401 Unauthorized".
std::string DescribeStatus(int status);

}  // namespace net
