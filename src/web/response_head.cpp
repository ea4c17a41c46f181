/*
 * Writes a response's status line and headers, up to the blank line before the body. Text values
 * pass through append, which blanks out whatever could end a line, and ResponseHead drops the
 * response's own headers if their names aren't plain.
 */
#include <ctime>

#include <boost/beast/http/status.hpp>

#include "web/http.h"

namespace web {
namespace {

bool breaksOut(std::string_view value) {
  return value.contains('\n') || value.contains('\r') || value.contains('\0');
}

// "a\r\nb" becomes "a", two spaces and "b". The name is written unchecked, so callers pass a
// constant or one that isToken accepted.
void append(std::string& head, std::string_view name, std::string_view value) {
  head += name;
  head += ": ";
  if (breaksOut(value))
    for (const char c : value) head += breaksOut({&c, 1}) ? ' ' : c;
  else head += value;
  head += "\r\n";
}

// Refuses spaces, control characters and colons. Bytes from 128 on fail whether char is signed or
// not: they are either negative or too large.
bool isToken(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](char c) { return c > ' ' && c < 127 && c != ':'; });
}

// Responses with status 1xx, 204 and 304 end after their head, so they get no Content-Length.
bool hasBody(int status) { return status >= 200 && status != 204 && status != 304; }

}  // namespace

std::string HttpDate(std::int64_t unixSeconds) {
  const std::time_t time = unixSeconds;
  std::tm parts = {};
  gmtime_r(&time, &parts);
  // The date takes 29 characters with a four-digit year. If it didn't fit, strftime would return 0
  // and the result would be empty.
  char text[40];
  return {text, std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", &parts)};
}

std::string ResponseHead(const Response& response, std::size_t bodySize, std::string_view date,
                         std::string_view connection) {
  std::string head;
  head.reserve(1024);
  const auto status = static_cast<boost::beast::http::status>(response.Status);
  fmt::format_to(std::back_inserter(head), "HTTP/1.1 {} {}\r\n", response.Status,
                 std::string_view(boost::beast::http::obsolete_reason(status)));
  append(head, "Date", date);
  if (!response.ContentType.empty()) append(head, "Content-Type", response.ContentType);
  if (hasBody(response.Status)) fmt::format_to(std::back_inserter(head), "Content-Length: {}\r\n", bodySize);
  if (!connection.empty()) append(head, "Connection", connection);
  for (const Header& header : response.Headers)
    if (isToken(header.Name)) append(head, header.Name, header.Value);
  head += "\r\n";
  return head;
}

}  // namespace web
