/*
 * Fills a record from a request's JSON or form body and then checks it against the rules of its
 * fields. The content type picks the way, and both ways load the body first and end in the same
 * check. Whatever goes wrong with a body becomes InvalidBody, while broken rules also stay in the
 * request's Issues. Numbers in the path are parsed apart from this and fail as BadPathId.
 */
#include <charconv>

#include "api/route.h"
#include "base/text.h"

namespace api {
namespace {

// Fields of the body go before those of the query.
Form formOf(const web::Request& request) {
  Form form = web::ParseForm(request.Body);
  const std::string_view path = request.Path();
  // The 1 skips the question mark: for "/list?id=7" the path has 5 characters, and the query
  // starts at 6.
  if (path.size() < request.Target.size())
    for (auto& pair : web::ParseForm(std::string_view(request.Target).substr(path.size() + 1)))
      form.push_back(std::move(pair));
  return form;
}

tl::unexpected<Error> invalid(const Error& error) { return FailAs(InvalidBody, "{}", error.Text); }

Result<void> check(web::Request& request, std::span<const Field> fields, const void* record) {
  request.Issues = CheckRules(fields, record);
  if (request.Issues.empty()) return {};
  std::vector<std::string> messages;
  for (const Issue& issue : request.Issues) messages.push_back(issue.Message);
  return FailAs(InvalidBody, "{}", Join(messages, "\n"));
}

}  // namespace

Result<void> ReadBodyInto(web::Request& request, std::span<const Field> fields, void* record) {
  const std::string type = LowerAscii(request.GetHeader("Content-Type"));
  if (type.starts_with("application/json")) return ReadJsonBodyInto(request, fields, record);
  if (const auto read = request.ReadBody(); !read) return invalid(read.error());
  if (const auto read = ReadForm(fields, formOf(request), record); !read) return invalid(read.error());
  return check(request, fields, record);
}

Result<void> ReadJsonBodyInto(web::Request& request, std::span<const Field> fields, void* record) {
  if (const auto read = request.ReadBody(); !read) return invalid(read.error());
  if (const auto read = ReadJson(fields, request.Body, record); !read) return invalid(read.error());
  return check(request, fields, record);
}

Result<std::int64_t> PathId(const web::Request& request, std::string_view name) {
  const auto found = request.Parameters.find(name);
  const std::string_view text = found == request.Parameters.end() ? std::string_view() : found->second;
  std::int64_t id = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), id);
  // "12x" yields 12 but stops at the x, so the end is compared, too. A missing parameter counts as
  // empty text and fails, as does a number beyond 64 bits.
  if (error != std::errc() || end != text.data() + text.size())
    return FailAs(BadPathId, "invalid number \"{}\"", text);
  return id;
}

}  // namespace api
