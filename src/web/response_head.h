// Serializes the status line and headers of a response. No header value can inject another header or a body.
#pragma once

#include "web/http.h"

namespace web {

// For example "Sun, 06 Nov 1994 08:49:37 GMT".
std::string HttpDate(std::int64_t unixSeconds);

// `connection` is the value of the Connection header, which is omitted if it is empty.
std::string ResponseHead(const Response& response, std::size_t bodySize, std::string_view date,
                         std::string_view connection);

}  // namespace web
