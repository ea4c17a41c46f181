// Each record is described once, among the document's components, under the name of its type. So generated
// clients have one ClientTraffic, and not another type for each operation that returns it.
#include "api/frame/callers.h"
#include "base/process/version.h"
#include "base/text/text.h"
#include "model/inbounds/certificates.h"
#include "model/traffic/ips.h"

namespace api {
namespace {

// All that a Fault may tell as its rule.
constexpr std::pair<std::string_view, std::string_view> faultRules[] = {
    {"required", "it is missing or empty"},
    {"type", "it has another type in JSON, such as a text in place of a number"},
    {"format", "it isn't written as it must be"},
    {"unit", "it is in seconds in place of milliseconds"},
    {"min", "it is too small or too early; param tells the least"},
    {"max", "it is too large, too late or too long; param tells the most"},
    {"range", "it is beyond what is possible"},
    {"oneof", "it is none of the choices"},
    {"size", "it is a key of another length than the bytes that param tells"},
    {"taken", "something else has it already; param may tell what"},
    {"unknown", "what it names isn't there"},
    {"changed", "somebody has changed that meanwhile: read it again"},
    {"replaced", "another server has taken the place of this panel: call that one"},
    {"unlimited", "the client has no such limit that could be moved"},
    {"exceeded", "nothing would be left of the client's limit"},
    {"unsupported", "the client's inbounds don't know it"},
    {"refused", "an inbound doesn't take the client; param tells which"},
    {"busy", "another program uses the port"},
    {"foreign", "the address isn't one of this server"},
    {"private", "the address is a private one, to which the panel sends nothing"},
    {"own", "the address is that of this panel itself"},
    {"plain", "the server speaks HTTP without TLS"},
    {"scope", "the token has too few rights"},
    {"used", "the code was used before"},
    {"blocked", "too many have been wrong: try again later"},
    {"invalid", "anything else, which msg tells"},
};

// Gives one line of the list for each rule, such as "- max: it is too large, ...". DescribeApi
// puts the text into the description of the Fault record, so a new rule needs only a new row in
// the table.
std::string describeRules() {
  std::string text = "The value of a request that is to blame, and the rule that it breaks:";
  for (const auto& [rule, meaning] : faultRules) text += fmt::format("\n- {}: {}", rule, meaning);
  return text;
}

json::object typed(std::string_view type) { return {{"type", type}}; }
json::object listOf(json::object items) { return {{"type", "array"}, {"items", std::move(items)}}; }
json::object mapOf(json::object values) {
  return {{"type", "object"}, {"additionalProperties", std::move(values)}};
}

// Without the format, generators take 32 bits, which are too few for bytes and for milliseconds.
json::object integer() { return {{"type", "integer"}, {"format", "int64"}}; }

// These overloads look only at the type of their argument, never at its value. Schemas::Of picks
// one by the type of the member that a field points to.
json::object schemaOf(const std::int64_t&) { return integer(); }
json::object schemaOf(const std::string&) { return typed("string"); }
json::object schemaOf(const bool&) { return typed("boolean"); }
json::object schemaOf(const double&) { return typed("number"); }
json::object schemaOf(const RawJson&) { return {}; }  // any value
// Keys of JSON objects are texts, so the schema tells only the type of the values.
json::object schemaOf(const std::map<std::int64_t, double>&) { return mapOf(typed("number")); }
// The overload for T must stand above this template: for a built-in type such as std::int64_t, the
// compiler doesn't find one that is declared later.
template <class T>
json::object schemaOf(const std::vector<T>&) {
  return listOf(schemaOf(T()));
}
// The optional itself leaves no trace here. Whether null is allowed is found out by canBeNull,
// from what the field really writes.
template <class T>
json::object schemaOf(const std::optional<T>&) {
  return schemaOf(T());
}

// The schema of an answer that is known by its example. An object counts as a map: the example may lack keys,
// or have those of a single panel.
json::object schemaOf(const json::value& example) {
  // Texts, booleans and integers are told at once. For a list, the schemas of the elements are
  // compared: [1,2] gives a list of integers, while [1,"a"] and [] give a list of anything.
  if (example.is_string()) return typed("string");
  if (example.is_bool()) return typed("boolean");
  if (example.is_int64()) return integer();
  std::vector<json::object> parts;
  if (const json::array* list = example.if_array())
    for (const json::value& element : *list) parts.push_back(schemaOf(element));
  else if (const json::object* object = example.if_object())
    for (const auto& [key, value] : *object) parts.push_back(schemaOf(value));
  const bool isUniform = !parts.empty() && std::ranges::count(parts, parts.front()) == std::ssize(parts);
  json::object part = isUniform ? parts.front() : json::object();
  if (example.is_array()) return listOf(std::move(part));
  // If all values of the example are texts, the map still allows any value, as keys that the
  // example lacks may hold something else. {"a":1,"b":2} remains a map of integers.
  return mapOf(part == typed("string") ? json::object() : std::move(part));
}

// The types of fields that are kept as JSON text, or parsed by hand, can't be derived from their members. One
// that is a number or a text stays without a type, as generators disagree about "oneOf".
json::object schemaByName(std::string_view name) {
  if (name == "reverse") return {{"type", "object"}, {"properties", json::object{{"tag", typed("string")}}}};
  if (name == "allowedIPsByInbound") return mapOf(listOf(typed("string")));
  if (name == "settings" || name == "streamSettings" || name == "sniffing") return mapOf({});
  if (name == "forwardedPorts") return typed("string");
  return {};
}

// Whether the field is null when it is empty. Others are then left out, or have another form of empty. What
// has no form of its own for that may be sent as null, as the same record has it in other answers.
bool canBeNull(Field field, const void* blank) {
  if (!field.Of && !field.Inner.Fields) field.OmitsEmpty = false;
  std::string text;
  AppendJson(text, {&field, 1}, blank);
  return text.ends_with(":null}");
}

// What stands beside a reference would be ignored.
json::object& asOwn(json::object& schema) {
  if (schema.contains("$ref")) schema = {{"allOf", json::array{std::move(schema)}}};
  return schema;
}

// A schema without a type allows null anyway.
void allowNull(json::object& schema) {
  if (!schema.empty()) asOwn(schema)["nullable"] = true;
}

// Decides what a request must have. "required" may be followed by more rules, as in
// "required,min=1", while "given" counts only when it is the whole rule.
bool isDemanded(const Field& field) {
  const std::string_view rule = field.Rule ? field.Rule : "";
  return rule.starts_with("required") || rule == "given";
}

// Copies those rules into the schema that OpenAPI can express. Limits are written only for
// integers, so the schema must have its type by now; for texts they are left out, as "minimum"
// applies to numbers.
void addRules(const Field& field, json::object& schema) {
  const bool isNumber = FindText(schema, "type") == "integer";
  const std::vector<std::string> rules = Split(field.Rule ? field.Rule : "", ',');
  for (const std::string& rule : rules) {
    // For a rule without "=", npos + 1 is 0 and this is the whole rule. That does no harm, as the
    // parameter is used only after a match with "=" in it.
    const std::string parameter = rule.substr(rule.find('=') + 1);
    if (rule.starts_with("oneof=")) {
      std::vector<std::string> choices = Split(parameter, ' ');
      // An optional choice may also be sent empty: "omitempty,oneof=a b" gives the enum "a", "b"
      // and "".
      if (std::ranges::count(rules, "omitempty")) choices.emplace_back();
      schema["enum"] = json::value_from(choices);
    }
    if (isNumber && rule.starts_with("min=")) schema["minimum"] = ParseInteger(parameter).value_or(0);
    if (isNumber && rule.starts_with("max=")) schema["maximum"] = ParseInteger(parameter).value_or(0);
  }
}

// Describes records, each once, and refers to them.
class Schemas {
 public:
  // Begins with all that requests send: they may leave most members out, which only answers always have.
  explicit Schemas(const std::vector<std::span<const Route>>& tables) {
    // The returned schemas are dropped, as what counts is that the records are now in records_. A
    // record that is both sent and shown is therefore described by the looser rules of requests,
    // and later calls only refer to it.
    for (const auto& table : tables)
      for (const Route& route : table) Of(route.Body);
    isForAnswers_ = true;
  }

  json::object Of(const RecordKind& kind);
  json::object Of(const JsonShape& shape);

  // `blank` is a default record with this field.
  json::object Of(const Field& field, const void* blank);

  // The records that were described, by name.
  json::object Take() && { return std::move(records_); }

 private:
  json::object describe(const RecordKind& kind);

  json::object records_;
  bool isForAnswers_ = false;
};

// Returns a reference, or a list of references, and describes the record if its name is new.
// Without fields the schema is empty, which callers take as "any value" and may replace. Two kinds
// with the same name would share one description, that of the first.
json::object Schemas::Of(const RecordKind& kind) {
  if (!kind.Fields) return {};
  if (!records_.contains(kind.Name)) {
    records_[kind.Name] = nullptr;  // the place, should it contain others of its kind
    // Kept in a variable first, because describing the fields may add further records, and a
    // growing json::object moves its elements.
    json::object schema = describe(kind);
    records_[kind.Name] = std::move(schema);
  }
  json::object schema{{"$ref", fmt::format("#/components/schemas/{}", kind.Name)}};
  return kind.IsList ? listOf(std::move(schema)) : schema;
}

// Builds the properties and the list of required members. For answers, a member is required unless
// it is left out when empty; for requests, only if its rule demands it.
json::object Schemas::describe(const RecordKind& kind) {
  json::object properties;
  json::array required;
  for (const Field& field : kind.Fields()) {
    if (!field.Json) continue;
    // Only masters send these rows, and answers have many of them, always whole.
    const bool isShown = isForAnswers_ || std::string_view(field.Json) == "clientStats";
    // The flag is changed only while this field's own type is described, and restored before the
    // next line asks whether the field is required. So "clientStats" itself stays optional in a
    // request, though its rows, if they are first described here, get the strict form of answers.
    const bool isForAnswers = std::exchange(isForAnswers_, isShown);
    properties[field.Json] = Of(field, kind.Blank());
    isForAnswers_ = isForAnswers;
    if (isForAnswers_ ? !field.OmitsEmpty : isDemanded(field)) required.emplace_back(field.Json);
  }
  json::object schema{{"type", "object"}, {"properties", std::move(properties)}};
  if (!required.empty()) schema["required"] = std::move(required);
  return schema;
}

// A record takes precedence over an example. An example that isn't valid JSON gives the empty
// schema, not an error.
json::object Schemas::Of(const JsonShape& shape) {
  if (shape.Record.Fields || !shape.Example) return Of(shape.Record);
  const auto example = ParseJson(shape.Example);
  return example ? schemaOf(*example) : json::object();
}

// Tries the sources in order: the type of the member, the inner record, then the name of the
// field. Null, rules and description are added last, since they need the finished schema.
json::object Schemas::Of(const Field& field, const void* blank) {
  // Such a field is read by a function of its own but written as usual, so requests may hold other
  // forms than the member's type tells. It begins without a type, and only its name may give it
  // one. Without an integer type, addRules also leaves out its limits.
  const bool hasSeveralTypes = field.Of && field.Read && !field.Write;
  json::object schema =
      hasSeveralTypes ? json::object()
      : field.Of      ? std::visit([](const auto* member) { return schemaOf(*member); }, field.Of(blank))
                      : Of(field.Inner);
  if (schema.empty() && std::string_view(field.Json) == "certificates")
    schema = listOf(Of(KindOf<StoredCertificate>()));
  if (schema.empty()) schema = schemaByName(field.Json);
  if (canBeNull(field, blank)) allowNull(schema);
  addRules(field, schema);
  if (field.Meaning) asOwn(schema)["description"] = field.Meaning;
  return schema;
}

// The result has "content" as its only member, so it serves for a request's body as well as for an
// answer, to which the callers add a description. An example that can't be parsed is left out.
json::object content(std::string_view type, json::object schema, const char* example = nullptr) {
  json::object content{{"schema", std::move(schema)}};
  if (example)
    if (auto value = ParseJson(example)) content["example"] = *std::move(value);
  return {{"content", json::object{{type, std::move(content)}}}};
}

// A route that takes a file is described as a form with this one field, whatever its Body says.
json::object bodyOf(const Route& route, Schemas& schemas) {
  if (!route.File) return content("application/json", schemas.Of(route.Body), route.Body.Example);
  const json::object file{{"type", "string"}, {"format", "binary"}};
  return content("multipart/form-data",
                 {{"type", "object"}, {"properties", json::object{{route.File, file}}}});
}

// "postClientsByEmailAttach" for "POST /clients/:email/attach"
std::string idOf(const Route& route) {
  std::string id = LowerAscii(route.Method);
  bool beginsWord = true;
  for (const char c : std::string_view(route.Pattern)) {
    if (c == ':') id += "By";
    const bool isInWord = std::isalnum(static_cast<unsigned char>(c));
    if (isInWord) id += beginsWord ? static_cast<char>(std::toupper(c)) : c;
    beginsWord = !isInWord;
  }
  return id;
}

json::object envelopeOf(const Route& route, Schemas& schemas) {
  json::object result = schemas.Of(route.Reply);
  // Asked before the result is moved into the properties, where it would look empty. Routes whose
  // result has no known form all get the title "Answer".
  const bool hasResult = !result.empty();
  allowNull(result);  // as after a failure
  // The example goes through asOwn because the result may be a bare reference, beside which it
  // would be ignored.
  if (route.Reply.Example)
    if (auto example = ParseJson(route.Reply.Example)) asOwn(result)["example"] = *std::move(example);
  json::object properties{{"success", typed("boolean")},       {"msg", typed("string")},
                          {"obj", std::move(result)},          {"nodePending", typed("boolean")},
                          {"missing", typed("boolean")},       {"fault", schemas.Of(KindOf<Fault>())},
                          {"ignored", listOf(typed("string"))}};
  if (route.Shows) properties["state"] = typed("string");
  std::string name = hasResult ? idOf(route) + "Answer" : "Answer";
  name[0] = static_cast<char>(std::toupper(name[0]));
  return {{"title", name},
          {"type", "object"},
          {"properties", std::move(properties)},
          {"required", json::array{"success", "msg"}}};
}

// What has neither an envelope nor a description is a file, whose failures have an envelope.
json::object bareAnswerOf(const Route& route, Schemas& schemas) {
  if (route.Reply.Record.Fields || route.Reply.Example) {
    json::object answer = content("application/json", schemas.Of(route.Reply), route.Reply.Example);
    answer["description"] = "The result, without the usual envelope";
    return answer;
  }
  json::object answer = content("application/octet-stream", {{"type", "string"}, {"format", "binary"}});
  answer["content"].as_object()["application/json"] = json::object{{"schema", envelopeOf(route, schemas)}};
  answer["description"] = "The file, or JSON that tells why there is none";
  return answer;
}

json::object answerOf(const Route& route, Schemas& schemas) {
  if (!route.HasEnvelope) return bareAnswerOf(route, schemas);
  json::object answer = content("application/json", envelopeOf(route, schemas));
  answer["description"] =
      "The result. \"success\" is false after a failure, and \"msg\" tells why; \"fault\" names the value of "
      "the request that is to blame, if it is a single one, and \"missing\" says that something isn't there. "
      "\"ignored\" lists members of the request that the panel doesn't know, which may be misspelt. With "
      "\"nodePending\" a node that is away gets the change later.";
  return answer;
}

// Asks MayCall for each scope, so the text follows the rule in that function and needs no list for
// each route.
std::string tokensFor(const Route& route) {
  std::vector<std::string> names;
  for (const auto& [name, scope] : AllScopes())
    if (MayCall(scope, route, route.Method)) names.emplace_back(name);
  return "API tokens: " + Join(names, ", ");
}

// "Clients" for "/clients/add"
std::string groupOf(const Route& route) {
  const std::vector<std::string> segments = Split(route.Pattern, '/');
  std::string group = segments.size() > 2 ? segments[1] : "general";
  group[0] = static_cast<char>(std::toupper(group[0]));
  return group;
}

// The refusals that every operation may answer with, by status.
json::object describeRefusals() {
  // The reference to Fault is written by hand. Its target exists because envelopeOf describes that
  // record through Schemas.
  const json::object told{
      {"type", "object"},
      {"properties", json::object{{"success", typed("boolean")},
                                  {"msg", typed("string")},
                                  {"fault", json::object{{"$ref", "#/components/schemas/Fault"}}}}}};
  const auto refusal = [&](std::string_view description) {
    json::object answer = content("application/json", told);
    answer["description"] = description;
    return answer;
  };
  return {{"401", json::object{{"description",
                                "The API token is unknown, disabled or expired. Callers without any token "
                                "get 404."}}},
          {"403", refusal("The scope of the API token doesn't include this operation")},
          {"410", refusal("The change was made when it was first asked for; its result is no longer kept")},
          {"422", refusal("Another request came with this Idempotency-Key before")},
          {"503", refusal("The database is away, or the same request is still at work: repeat it later")}};
}

json::object describeKey() {
  return {{"name", "Idempotency-Key"},
          {"in", "header"},
          {"schema", typed("string")},
          {"description",
           "Any text that you use for this change only, such as the number of an order. If no answer comes, "
           "repeat the request with the same key: it gets the answer of the first, and the change is made "
           "once."}};
}

json::object answersOf(const Route& route, Schemas& schemas) {
  json::object answers{{"200", answerOf(route, schemas)}};
  for (const auto& [status, refusal] : describeRefusals()) {
    // These two statuses come from the Idempotency-Key, which describeRoute offers only to routes
    // that change something. Both places must ask the same question.
    const bool isForRepeats = status == "410" || status == "422";
    if (isForRepeats && !ChangesSomething(route)) continue;
    answers[status] =
        json::object{{"$ref", fmt::format("#/components/responses/{}", std::string_view(status))}};
  }
  return answers;
}

// Lists the parameters in the path, those in the query and the key. IgnoredMembers knows the same
// names, with "id" for patterns with ":email" and "state" for routes that replace: a parameter
// that is added only here would be reported to callers as ignored.
json::object describeRoute(const Route& route, Schemas& schemas) {
  json::array parameters;
  const auto add = [&](std::string_view name, std::string_view place) {
    // OpenAPI demands that parameters in the path are required; all others are optional here. The
    // type is a text until a query record gives a better one.
    parameters.push_back(
        {{"name", name}, {"in", place}, {"required", place == "path"}, {"schema", typed("string")}});
  };
  for (const std::string& segment : Split(route.Pattern, '/'))
    if (segment.starts_with(':')) add(segment.substr(1), "path");
  if (std::string_view(route.Pattern).contains(":email")) {
    add("id", "query");
    parameters.back().as_object()["description"] =
        "the client's number, as /clients/get shows it: then he is meant, whatever he is called by now";
  }
  for (const std::string& name : Split(route.Query, ' '))
    if (!name.empty()) add(name, "query");
  if (route.QueryRecord.Fields)
    for (const Field& field : route.QueryRecord.Fields()) {
      add(field.Json, "query");
      json::object schema = schemas.Of(field, route.QueryRecord.Blank());
      // The description belongs to the parameter, where it is set below, and would otherwise
      // appear twice.
      schema.erase("description");
      json::object& parameter = parameters.back().as_object();
      parameter["schema"] = std::move(schema);
      if (field.Meaning) parameter["description"] = field.Meaning;
    }
  if (ChangesSomething(route))
    parameters.push_back(json::object{{"$ref", "#/components/parameters/IdempotencyKey"}});

  if (route.Replaces) {
    add("state", "query");
    parameters.back().as_object()["description"] =
        "the state that came with the record; the request is refused if somebody has changed it since";
  }

  json::object operation{{"operationId", idOf(route)},
                         {"tags", json::array{groupOf(route)}},
                         {"summary", route.Summary},
                         {"description", tokensFor(route)},
                         {"parameters", std::move(parameters)},
                         {"responses", answersOf(route, schemas)}};
  if (route.File || route.Body.Record.Fields || route.Body.Example)
    operation["requestBody"] = bodyOf(route, schemas);
  return operation;
}

// "/clients/:email" as "/panel/api/clients/{email}"
std::string pathOf(const Route& route) {
  std::vector<std::string> segments = Split(route.Pattern, '/');
  for (std::string& segment : segments)
    if (segment.starts_with(':')) segment = "{" + segment.substr(1) + "}";
  return "/panel/api" + Join(segments, "/");
}

}  // namespace

json::object DescribeApi(const std::vector<std::span<const Route>>& tables, std::string_view basePath) {
  json::object paths;
  // Must come before the first describeRoute: the constructor describes what requests send, and
  // whatever is described afterwards counts as part of an answer.
  Schemas schemas(tables);
  for (const auto& table : tables)
    for (const Route& route : table) {
      // Routes with the same path and different methods share one entry. The first of them finds
      // null here and turns it into an object, to which the others add theirs.
      json::value& methods = paths[pathOf(route)];
      if (methods.is_null()) methods = json::object();
      methods.as_object()[LowerAscii(route.Method)] = describeRoute(route, schemas);
    }
  json::object document{{"openapi", "3.0.3"},
                        {"info", json::object{{"title", "Panel API"}, {"version", GetPanelVersion()}}}};
  // The paths begin with a slash, so the last character of the base path is cut off: "/x/" is
  // listed as "/x".
  if (basePath.size() > 1)
    document["servers"] = json::array{
        json::object{{"description", "Current panel"}, {"url", basePath.substr(0, basePath.size() - 1)}}};
  // Takes the records out of schemas, so every route must have been described by now; a later
  // description would be missing from the document.
  json::object records = std::move(schemas).Take();
  if (json::value* fault = records.if_contains("Fault")) fault->as_object()["description"] = describeRules();
  const json::object bearer{{"type", "http"}, {"scheme", "bearer"}};
  document["components"] = json::object{{"securitySchemes", json::object{{"apiToken", bearer}}},
                                        {"parameters", json::object{{"IdempotencyKey", describeKey()}}},
                                        {"responses", describeRefusals()},
                                        {"schemas", std::move(records)}};
  // Stands at the top of the document and so applies to all operations. The empty array is the
  // list of OAuth scopes, which a bearer token doesn't have.
  document["security"] = json::array{json::object{{"apiToken", json::array()}}};
  document["paths"] = std::move(paths);
  return document;
}

}  // namespace api
