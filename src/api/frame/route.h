// One row for each route of the API. The router, the scope checks and openapi.json are made of these rows.
//
//   Answer createGroup(const Services& panel, web::Request& request) {
//     const auto body = TRY(ReadBody<GroupName>(request));
//     TRY(panel.Changes.Groups.CreateGroup(body.Name));
//     return body;
//   }
//
//   constexpr Route routes[] = {
//       {.Method = "POST", .Pattern = "/clients/groups/create", .Handler = createGroup,
//        .Summary = "Create a client group", .Body = Shape<GroupName>(), .Reply = Shape<GroupName>()},
//   };
//
// A table is handed out by a function that stands in api/routes/tables.h.
#pragma once

#include <source_location>

#include "api/frame/services.h"
#include "base/fields.h"
#include "web/http.h"

namespace api {

// Which API tokens may call a route. Admin tokens and logged-in users may call every one, NodeAdmin tokens
// whatever NodeSync tokens may.
enum Scope : unsigned { Admin = 1, Monitor = 2, NodeSync = 4, NodeAdmin = 8 };

// An answer without an object.
struct Nothing {};

// What the caller gets: an object, or an error with the line that returned it, for the log.
struct Answer {
  template <class T>
  requires(!std::is_same_v<std::remove_cvref_t<T>, Answer>)
      Answer(T&& value, std::source_location where = std::source_location::current())
      : Value(toJson(std::forward<T>(value))), Where(where) {}

  // In place of the usual envelope: a file, a redirect, another form.
  Answer(web::Response response) : Value(RawJson()), Whole(std::move(response)) {}

  // return Answer(Fail("unsupported bucket")).Saying("invalid bucket");
  Answer Saying(std::string message) && {
    Message = std::move(message);
    return std::move(*this);
  }

  Result<RawJson> Value;
  RawJson Beside;  // the object that goes with an error
  std::source_location Where;
  std::optional<std::string> Message;  // id of a text, or a text, in place of the route's own
  std::function<void()> Afterwards;  // once the caller has the answer; he does not wait for it
  std::optional<web::Response> Whole;

 private:
  static Result<RawJson> toJson(Result<RawJson> value) { return value; }
  static Result<RawJson> toJson(Nothing) { return RawJson(); }
  static Result<RawJson> toJson(Error error) { return tl::unexpected(std::move(error)); }
  static Result<RawJson> toJson(tl::unexpected<Error> error) { return error; }
  static Result<RawJson> toJson(const json::value& value) { return RawJson{CompactJson(value)}; }
  template <class Record>
  requires requires { Record::Fields(); }
  static Result<RawJson> toJson(const Record& record) { return ToJson(record); }
  template <class Record>
  requires requires { Record::Fields(); }
  static Result<RawJson> toJson(const std::vector<Record>& records) { return ToJson(records); }
};

// What a body or an answer looks like, for openapi.json.
struct JsonShape {
  RecordKind Record;  // without fields the example tells all
  const char* Example = nullptr;
};
template <class Record>
constexpr JsonShape Shape(const char* example = nullptr) {
  return {.Record = KindOf<Record>(), .Example = example};
}
template <class Record>
constexpr JsonShape ListShape(const char* example = nullptr) {
  JsonShape shape = Shape<Record>(example);
  shape.Record.IsList = true;
  return shape;
}

struct Route {
  const char* Method;
  const char* Pattern;  // below /panel/api
  unsigned Scopes = Admin;  // Monitor | NodeSync
  Answer (*Handler)(const Services& panel, web::Request& request);
  const char* Succeeded = "";  // message ids; the error's text follows the second
  const char* Failed = "";
  const char* BadId = nullptr;  // in place of Failed when PathId failed
  const char* Summary = "";
  JsonShape Body = {};
  JsonShape Reply = {};
  const char* Query = "";  // names, separated by blanks
  bool ListsIssues = false;  // a body that can't be read is answered with a list of its faults
  bool IsSecret = false;  // the answer is never kept by a browser or proxy
  const char* File = nullptr;  // the form's field with a file of any length, which the handler streams
};

// The number at ":id" or another place of the pattern.
Result<std::int64_t> PathId(const web::Request& request, std::string_view name = "id");
inline constexpr ErrorKind BadPathId;

// JSON or a form, by the content type. The record's rules are checked; broken ones stand in request.Issues.
Result<void> ReadBodyInto(web::Request& request, std::span<const Field> fields, void* record);
Result<void> ReadJsonBodyInto(web::Request& request, std::span<const Field> fields, void* record);
inline constexpr ErrorKind InvalidBody;

template <class Record>
Result<Record> ReadBody(web::Request& request) {
  Record record;
  TRY(ReadBodyInto(request, Record::Fields(), &record));
  return record;
}

// JSON whatever the content type.
template <class Record>
Result<Record> ReadJsonBody(web::Request& request) {
  Record record;
  TRY(ReadJsonBodyInto(request, Record::Fields(), &record));
  return record;
}

// A text in the caller's language; "" and an error in the log for an unknown id.
std::string Translate(const Services& panel, const web::Request& request, std::string_view id);

}  // namespace api
