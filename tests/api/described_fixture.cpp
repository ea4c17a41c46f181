/*
 * Walks an answer side by side with the schema that the API's description gives for its operation,
 * and collects one line of text for each mismatch. Undescribed looks up the operation by method
 * and path, then hands a successful answer to Reader and a refusal to undescribedRule. Reader
 * recurses through references, combined schemas, list elements and members, and gathers what it
 * finds in Faults. An unknown operation or a body without "success" gives an empty list, just as a
 * faultless answer does.
 */
#include "api/described_fixture.h"

#include "api/frame/route.h"
#include "api/routes/tables.h"
#include "base/json/json_members.h"
#include "base/text/text.h"

namespace test {
namespace {

const json::object& description() {
  // Built on the first call and kept until the program ends, so the references and pointers into
  // it that the functions below pass around stay valid.
  static const json::object document = api::DescribeApi(api::AllTables(), "/");
  return document;
}

// Whether a described path, such as "/clients/{email}", is this one.
bool isPath(std::string_view described, std::string_view path) {
  // Segments are compared one to one, so "/clients/get/{email}" fits "/clients/get/ann", while
  // "/clients/{email}" doesn't, being a segment short.
  const std::vector<std::string> wanted = Split(described, '/'), parts = Split(path, '/');
  return std::ranges::equal(wanted, parts, [](const std::string& segment, const std::string& part) {
    return segment.starts_with('{') || segment == part;
  });
}

// Prefers "/clients/get" to "/clients/{email}".
const json::object* findOperation(std::string_view method, std::string_view path) {
  const json::object& paths = description().at("paths").as_object();
  const json::value* methods = paths.if_contains(path);
  // Runs to the end, but an exact path or the first fitting template with this method blocks all
  // later ones, because `methods` is then set.
  for (const auto& [described, value] : paths)
    if (!methods && isPath(described, path) && value.as_object().contains(LowerAscii(method)))
      methods = &value;
  return methods ? &methods->at(LowerAscii(method)).as_object() : nullptr;
}

class Reader {
 public:
  std::vector<std::string> Faults;

  void Read(const json::object& schema, const json::value& value, const std::string& at) {
    if (const json::value* reference = schema.if_contains("$ref")) {
      // What follows the prefix is the key: "#/components/schemas/Fault" leads to the schema
      // "Fault". Other keys beside the reference aren't read.
      const std::string name(reference->as_string().subview(std::strlen("#/components/schemas/")));
      return Read(description().at("components").at("schemas").at(name).as_object(), value, at);
    }
    // An empty schema allows everything, null too. A null ends the check here, before the choices
    // and the type, which it could not meet.
    if (value.is_null()) {
      if (!schema.empty() && !schema.contains("nullable")) fault(at, "null");
      return;
    }
    if (const json::array* parts = FindArray(schema, "allOf"))
      for (const json::value& part : *parts) Read(part.as_object(), value, at);
    if (const json::array* choices = FindArray(schema, "enum");
        choices && !std::ranges::count(*choices, value))
      fault(at, value);
    readTyped(schema, value, at);
  }

 private:
  void readTyped(const json::object& schema, const json::value& value, const std::string& at) {
    const std::string_view type = FindText(schema, "type");
    // Without the format "int64" an integer has to fit 32 bits: 2147483647 passes, 2147483648 is a
    // fault.
    const bool isSmall = value.is_int64() && std::abs(value.get_int64()) < std::int64_t{1} << 31;
    const bool isRight =
        type.empty() || (type == "string" && value.is_string()) || (type == "boolean" && value.is_bool()) ||
        (type == "number" && value.is_number()) ||
        (type == "integer" && value.is_int64() && (isSmall || FindText(schema, "format") == "int64")) ||
        (type == "array" && value.is_array()) || (type == "object" && value.is_object());
    // Stops at the first wrong type, since the loops below take the value for an array or object
    // without asking again.
    if (!isRight) return fault(at, value);
    if (type == "array")
      for (const json::value& element : value.get_array())
        Read(schema.at("items").as_object(), element, at + "[]");
    if (type != "object") return;
    for (const auto& [key, member] : value.get_object()) readMember(schema, key, member, at);
    if (const json::array* required = FindArray(schema, "required"))
      for (const json::value& key : *required)
        if (!value.get_object().contains(key.get_string())) fault(at, key);
  }

  void readMember(const json::object& schema, std::string_view key, const json::value& member,
                  const std::string& at) {
    // Places grow with the depth: the "id" of each element of "items" in "obj" is at
    // ".obj.items[].id".
    const std::string place = fmt::format("{}.{}", at, key);
    const json::object* properties = FindObject(schema, "properties");
    const json::value* described = properties ? properties->if_contains(key) : nullptr;
    if (!described) described = schema.if_contains("additionalProperties");
    if (described) Read(described->as_object(), member, place);
    else fault(place, "not described");
  }

  void fault(const std::string& at, const json::value& value) {
    Faults.push_back(fmt::format("{}: {}", at, CompactJson(value).substr(0, 60)));
  }
};

// A rule is described if a line of the Fault schema's text starts with it. The line break before
// it and the colon after it keep "min" from being found within a longer name.
std::vector<std::string> undescribedRule(const json::object& refusal) {
  const std::string rule(FindText(At(refusal, "fault"), "rule"));
  const json::value& fault = description().at("components").at("schemas").at("Fault");
  if (rule.empty() || FindText(fault, "description").contains("\n- " + rule + ": ")) return {};
  return {"the rule " + rule};
}

}  // namespace

std::vector<std::string> Undescribed(std::string_view method, std::string_view target,
                                     std::string_view body) {
  const json::object* operation = findOperation(method, target.substr(0, target.find('?')));
  const auto answer = ParseJsonObject(body);
  const json::value* success = answer ? answer->if_contains("success") : nullptr;
  if (!operation || !success) return {};
  if (*success != true) return undescribedRule(*answer);
  const json::value& content = operation->at("responses").at("200").at("content").at("application/json");
  Reader reader;
  reader.Read(content.at("schema").as_object(), *answer, "");
  return reader.Faults;
}

}  // namespace test
