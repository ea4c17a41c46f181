/*
 * Reads a request's fields into a record from JSON, a URL-encoded form or a multipart form, with
 * the query filling gaps in forms. Text is checked before it is parsed, and the rules of the
 * fields run last, on the filled record. Faults are left in the request's Issues or in the error,
 * from which the response later names the field to blame. PathId does the same for numbers in the
 * path.
 */
#include <set>

#include "api/frame/route.h"
#include "base/text/text.h"
#include "web/multipart.h"

namespace api {
namespace {

bool beginsLikeJson(std::string_view body) {
  // A blank or empty body gives npos, which min turns into the body's size, so the rest is empty
  // and the answer is false.
  return body.substr(std::min(body.find_first_not_of(" \t\r\n"), body.size())).starts_with('{');
}

Result<Form> readForm(web::Request& request) {
  TRY(request.ReadBody());
  // JSON under a form's content type yields no fields here; ReadBodyInto notices it again and
  // reads it as JSON.
  if (beginsLikeJson(request.Body)) return Form();
  if (!web::IsMultipart(request)) return web::ParseForm(request.Body);
  Form form;
  TRY(web::ReadMultipart(request, [&](const std::string& field, std::string_view piece) -> Result<void> {
    // An empty piece opens a field and later ones extend it: "", "ab", "c" become "abc". back()
    // relies on that first empty piece.
    if (piece.empty()) form.push_back({field, ""});
    form.back().second += piece;
    return {};
  }));
  return form;
}

// The query fills in what the body lacks.
Result<Form> allFieldsOf(web::Request& request) {
  Form form = TRY(readForm(request));
  const std::string_view path = request.Path();
  if (path.size() == request.Target.size()) return form;
  std::set<std::string> inBody;
  // Only names from the body are collected, before the query is added, so a name repeated in the
  // query keeps all its values if the body lacks it.
  for (const auto& [name, value] : form) inBody.insert(name);
  for (auto& pair : web::ParseForm(std::string_view(request.Target).substr(path.size() + 1)))
    if (!inBody.contains(pair.first)) form.push_back(std::move(pair));
  return form;
}

tl::unexpected<Error> invalid(const Error& error) {
  return FailAt({"body", error.Is(web::TooLong) ? "max" : "format"}, Error{error.Text, {&InvalidBody}});
}

tl::unexpected<Error> unreadable(web::Request& request, const Error& error) {
  // The reader stops at its first fault, which becomes the only issue, so that the response can
  // point to the field.
  if (error.Fault) request.Issues = {Issue{*error.Fault, error.Text}};
  return invalid(error);
}

bool isGiven(std::string_view body, const char* key) {
  return std::ranges::any_of(
      SplitJsonObject(body).value_or(std::vector<RawMember>()),
      [&](const RawMember& member) { return EqualIgnoringCase(member.Key, key) && member.Value != "null"; });
}

bool isGiven(const Form& form, const char* key) {
  return std::ranges::any_of(form, [&](const auto& pair) { return EqualIgnoringCase(pair.first, key); });
}

// `body` is a form or a JSON text.
Result<void> check(web::Request& request, std::span<const Field> fields, const void* record,
                   const auto& body) {
  request.Issues = CheckRules(fields, record);
  // This rule needs the body itself, since in the record a field that was left out looks like one
  // sent with its default value.
  for (const Field& field : fields)
    if (field.Rule && field.Rule == std::string_view("given") && !isGiven(body, field.Json))
      request.Issues.push_back({{field.Json, "required"}, fmt::format("{} is required", field.Json)});
  if (request.Issues.empty()) return {};
  std::vector<std::string> messages;
  for (const Issue& issue : request.Issues) messages.push_back(issue.Message);
  return FailAs(InvalidBody, "{}", Join(messages, "\n"));
}

}  // namespace

Result<void> ReadBodyInto(web::Request& request, std::span<const Field> fields, void* record) {
  const std::string type = LowerAscii(request.GetHeader("Content-Type"));
  if (type.starts_with("application/json")) return ReadJsonBodyInto(request, fields, record);
  const auto form = allFieldsOf(request);
  if (!form) return invalid(form.error());
  for (const auto& [name, value] : *form)
    if (const auto checked = CheckBodyText(value); !checked) return invalid(checked.error());
  // If the body turns out to be JSON, this form holds just the query. It goes into the record
  // first, and the JSON is then read into the same record.
  if (const auto read = ReadForm(fields, *form, record); !read) return unreadable(request, read.error());
  // curl calls a body a form unless it is told otherwise.
  if (beginsLikeJson(request.Body)) return ReadJsonBodyInto(request, fields, record);
  return check(request, fields, record, *form);
}

Result<void> ReadJsonBodyInto(web::Request& request, std::span<const Field> fields, void* record) {
  if (const auto read = request.ReadBody(); !read) return invalid(read.error());
  // The check covers the whole JSON text at once, whereas forms are checked value by value after
  // decoding.
  if (const auto checked = CheckBodyText(request.Body); !checked) return invalid(checked.error());
  if (const auto read = ReadJson(fields, request.Body, record); !read)
    return unreadable(request, read.error());
  return check(request, fields, record, request.Body);
}

Result<std::int64_t> PathId(const web::Request& request, std::string_view name) {
  const auto found = request.Parameters.find(name);
  const std::string_view text = found == request.Parameters.end() ? std::string_view() : found->second;
  const auto id = ParseInteger(text);
  // A missing parameter is treated as empty text. The fault carries the parameter's name, and
  // BadPathId lets the answer use the route's BadId text.
  if (!id)
    return FailAt({std::string(name), "format"},
                  Error{fmt::format("invalid number \"{}\"", text), {&BadPathId}});
  return *id;
}

}  // namespace api
