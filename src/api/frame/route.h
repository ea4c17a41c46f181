// Each route of the API is one row of a table. The router, the scope checks and openapi.json are built from
// these rows.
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
// Each table is returned by a function declared in api/routes/tables.h.
#pragma once

#include <source_location>
#include <string_view>

#include "api/frame/services.h"
#include "base/json/fields.h"
#include "base/result.h"
#include "web/http.h"

namespace api {

// The scope of an API token, and a bit in Route::Scopes. Admin tokens and logged-in users may call every
// route; NodeAdmin tokens may also call the NodeSync routes. Monitor tokens call only GET routes.
enum Scope : unsigned { Admin = 1, Monitor = 2, NodeSync = 4, NodeAdmin = 8 };

// A successful result whose "obj" is null.
struct Nothing {};

// What a handler returns: an object, an error, or how a change has ended. Records the returning source line
// for the log.
struct Answer {
  template <class T>
  requires(!std::is_same_v<std::remove_cvref_t<T>, Answer>)
      Answer(T&& value, std::source_location where = std::source_location::current())
      : Value(toJson(std::forward<T>(value))), Where(where) {}

  // Sends this response instead of the envelope, for example a file or a redirect.
  Answer(web::Response response) : Value(RawJson()), Whole(std::move(response)) {}

  // Overrides the route's message: return Answer(Fail("unsupported bucket")).Saying("invalid bucket");
  Answer Saying(std::string message) && {
    Message = std::move(message);
    return std::move(*this);
  }

  Result<RawJson> Value;
  RawJson Beside;  // sent as "obj" if Value is an error
  std::source_location Where;
  std::optional<std::string> Message;  // message id or literal text; overrides the route's
  std::optional<web::Response> Whole;

 private:
  static Result<RawJson> toJson(Result<RawJson> value) { return value; }
  static Result<RawJson> toJson(Nothing) { return RawJson(); }
  static Result<RawJson> toJson(const Result<void>& done) {
    return done.map([] { return RawJson(); });
  }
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

// The shape of a request or response body, for openapi.json.
struct JsonShape {
  RecordKind Record;  // if it has no fields, only Example describes the body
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

// Reads all that forms change of a record, and nothing that changes by itself, such as counters. `request`
// names the record in its path.
using RecordReader = Result<std::string> (*)(const Services& panel, db::Handle& handle,
                                             const web::Request& request);

// The message id of a failure that has no words of its own.
inline constexpr const char* WentWrong = "somethingWentWrong";

struct Route {
  const char* Method;
  const char* Pattern;  // below /panel/api
  unsigned Scopes = Admin;  // bit mask; Admin is always allowed
  Answer (*Handler)(const Services& panel, web::Request& request);
  const char* Succeeded = "";  // message id for a success

  // Message id for a failure. The error's text is appended in parentheses.
  const char* Failed = "";

  const char* BadId = nullptr;  // replaces Failed if the error is BadPathId
  const char* Summary = "";
  JsonShape Body = {};
  JsonShape Reply = {};
  bool HasEnvelope = true;  // whether the response is an envelope; for openapi.json
  const char* Query = "";  // names of query parameters, separated by spaces
  RecordKind QueryRecord = {};  // each of its fields is a further query parameter
  bool ListsIssues = false;  // an InvalidBody error is returned with the list of its issues
  bool IsSecret = false;  // the response is kept only briefly for repeats
  bool ChangesNothing = false;  // although the method isn't GET
  const char* File = nullptr;  // name of the form field with an upload, which the handler streams

  // The record that the answer shows, or the one that the request replaces; see api/frame/state.h.
  RecordReader Shows = nullptr;
  RecordReader Replaces = nullptr;
};

// Returns whether a repeated request must not be carried out again.
constexpr bool ChangesSomething(const Route& route) {
  return route.Method != std::string_view("GET") && !route.ChangesNothing;
}

// Parses the path parameter ":id", or the named one, as an integer. Fails with BadPathId.
Result<std::int64_t> PathId(const web::Request& request, std::string_view name = "id");

inline constexpr ErrorKind BadPathId;

// Parses the body into `record` and validates it. It is a form unless its content type is JSON or it begins
// with a brace. Fields that are not sent keep their values. Fails with InvalidBody and lists the violated
// rules in request.Issues. Besides those of Field::Must there is "given": the body must name the field, as
// its blank would switch off or clear something.
Result<void> ReadBodyInto(web::Request& request, std::span<const Field> fields, void* record);

// Like ReadBodyInto, but parses JSON whatever the content type.
Result<void> ReadJsonBodyInto(web::Request& request, std::span<const Field> fields, void* record);

inline constexpr ErrorKind InvalidBody;

// Like ReadBodyInto, starting from a default record.
template <class Record>
Result<Record> ReadBody(web::Request& request) {
  Record record;
  TRY(ReadBodyInto(request, Record::Fields(), &record));
  return record;
}

// Like ReadBody, but parses JSON whatever the content type.
template <class Record>
Result<Record> ReadJsonBody(web::Request& request) {
  Record record;
  TRY(ReadJsonBodyInto(request, Record::Fields(), &record));
  return record;
}

// Returns the text in the caller's language. For an unknown id, logs an error and returns "".
std::string Translate(const Services& panel, const web::Request& request, std::string_view id);

// A body that switches something on or off.
struct EnableForm {
  bool Enable = false;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&EnableForm::Enable>("enable").Must("given")};
    return fields;
  }
};

// Rejects texts that no request may contain, whatever its route. The ReadBody functions check it; a handler
// that parses a body by itself must do so too.
//
// Fails if the text is not UTF-8 or holds a NUL: the databases, the core and JSON each store or cut such text
// differently. If it is JSON, the same goes for its strings, and its depth and the length of its lists are
// limited, because either multiplies the memory and storage that it takes. Looks into JSON inside strings
// too.
Result<void> CheckBodyText(std::string_view text);

// Describes the API as an OpenAPI document, for programs and for the panel's page about it. Its paths are
// relative to `basePath`, which it lists as its server unless that is "/".
json::object DescribeApi(const std::vector<std::span<const Route>>& tables, std::string_view basePath);

}  // namespace api
