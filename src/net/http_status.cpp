/*
 * Turns a status number into the number and its usual phrase, so 404 gives "404 Not Found"; a
 * number unknown to Beast comes back bare.
 */
#include "net/http_status.h"

#include <boost/beast/http/status.hpp>
#include <fmt/format.h>

namespace net {

std::string DescribeStatus(int status) {
  namespace http = boost::beast::http;
  const http::status known = http::int_to_status(static_cast<unsigned>(status));
  if (known == http::status::unknown) return std::to_string(status);
  return fmt::format("{} {}", status, std::string_view(http::obsolete_reason(known)));
}

}  // namespace net
