// Parsing and serializing JSON. Values are Boost.JSON's, under the short name json.
//
// A document is parsed once, handed on as a json::value and serialized once. JSON that only passes through
// stays text (RawJson) and keeps its bytes.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <boost/json.hpp>

#include "base/result.h"

namespace json = boost::json;

// One JSON value as text. The empty text stands for null.
struct RawJson {
  std::string Text;

  bool operator==(const RawJson&) const = default;
};

// Limits the memory for what this thread reads from JSON while the object lives; reading more fails. For
// answers of other machines: "[{},{},{}]" is short, but the records that are made of it aren't.
class JsonAllowance {
 public:
  explicit JsonAllowance(std::size_t bytes);
  ~JsonAllowance();
  JsonAllowance(const JsonAllowance&) = delete;

  // Fails if a list of so many elements would take more than is left. Always succeeds without an allowance.
  static Result<void> Check(std::size_t count, std::size_t elementSize);

  // Like Check, and takes the list's memory from the allowance.
  static Result<void> Take(std::size_t count, std::size_t elementSize);

 private:
  friend Result<json::value> ParseJson(std::string_view text, json::storage_ptr memory);

  std::size_t left_;
  JsonAllowance* const outer_;
};

// What ParseJson accepts, for a parser with a handler of its own.
json::parse_options JsonOptions();

// A syntax error names its position: "line 3, column 7: syntax error".
Result<json::value> ParseJson(std::string_view text, json::storage_ptr memory = {});

// Like ParseJson, but fails for anything other than an object.
Result<json::object> ParseJsonObject(std::string_view text, json::storage_ptr memory = {});

// An arena for a large document that is parsed, changed a little and serialized; it halves the time to parse,
// serialize and destroy. Not thread-safe. Any value copied or moved out of the document keeps the whole arena
// alive.
inline json::storage_ptr OneBlock() { return json::make_shared_resource<json::monotonic_resource>(64 << 10); }

// Fails unless the text is exactly one JSON value.
Result<void> CheckJson(std::string_view text);

// Serializes without white space. Members keep their order, whole numbers have no fraction or exponent, and
// invalid UTF-8 is replaced.
std::string CompactJson(const json::value& value);

// Like CompactJson, with the members sorted by key.
std::string SortedJson(const json::value& value);

// Like CompactJson, but appends to `text`.
void AppendJson(std::string& text, const json::value& value);

// Appends `value` as a quoted and escaped JSON string.
void AppendJsonString(std::string& text, std::string_view value);

// Serializes in the form of every stored document that the panel rewrites: members sorted by key in byte
// order, an indent of two spaces, "<", ">" and "&" escaped, no line break at the end.
std::string WrittenJson(const json::value& value);

// Pretty-prints `text`, which must be valid JSON, with an indent of two spaces. Values keep their bytes.
std::string IndentJson(std::string_view text);

struct RawMember {
  std::string Key;
  std::string_view Value;  // points into the text that was split
};

// Validates `text` and returns the object's members without parsing their values.
Result<std::vector<RawMember>> SplitJsonObject(std::string_view text);

// Validates `text` and returns the array's elements as views into it.
Result<std::vector<std::string_view>> SplitJsonArray(std::string_view text);

// Looks up a member of a json::value or json::object of unknown shape. Returns null if `json` is not an
// object or has no such key. The result is const if `json` is.
template <class Json>
auto FindMember(Json& json, std::string_view key) -> decltype(&json.at(key)) {
  if constexpr (requires { json.if_contains(key); }) return json.if_contains(key);
  else return json.is_object() ? json.get_object().if_contains(key) : nullptr;
}

// Returns null if the member is missing or not an object.
template <class Json>
auto FindObject(Json& json, std::string_view key) {
  auto* member = FindMember(json, key);
  return member ? member->if_object() : nullptr;
}

// Returns null if the member is missing or not an array.
template <class Json>
auto FindArray(Json& json, std::string_view key) {
  auto* member = FindMember(json, key);
  return member ? member->if_array() : nullptr;
}

// Returns the elements of an array member: an empty span if the member is missing or not an array.
template <class Json>
auto Elements(Json& json, std::string_view key) {
  auto* array = FindArray(json, key);
  using Element = std::remove_pointer_t<decltype(array->data())>;
  return array ? std::span<Element>(array->data(), array->size()) : std::span<Element>();
}

// Returns "" if the member is missing or not a string.
template <class Json>
std::string_view FindText(const Json& json, std::string_view key) {
  const json::value* member = FindMember(json, key);
  const json::string* text = member ? member->if_string() : nullptr;
  return text ? std::string_view(*text) : std::string_view();
}

// Compares by value: 5 equals 5.0, and the order of members is ignored.
bool EqualJson(const json::value& a, const json::value& b);
