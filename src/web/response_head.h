// The head of a response as bytes. Nothing that a header holds can begin another header or the body.
#pragma once

#include "web/http.h"

namespace web {

std::string HttpDate(std::int64_t unixSeconds);  // "Sun, 06 Nov 1994 08:49:37 GMT"

// `connection` is the value of the header of that name, left out when empty.
std::string ResponseHead(const Response& response, std::size_t bodySize, std::string_view date,
                         std::string_view connection);

}  // namespace web
