// JSON, parsed and written. Values are boost::json's, under the short name json.
//
// A document is parsed once, handed on as a json::value and written once. What only passes through stays
// text (RawJson) and keeps its bytes.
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

// Texts that don't read fail with their place: "line 3, column 7: syntax error".
Result<json::value> ParseJson(std::string_view text, json::storage_ptr memory = {});
Result<json::object> ParseJsonObject(std::string_view text,
                                     json::storage_ptr memory = {});  // anything but an object fails

// For a large document that is read, changed a little and written: twice as fast to parse, to write and to
// end. Only one thread may use it at a time, and whatever is copied or moved from it keeps all of it alive.
inline json::storage_ptr OneBlock() { return json::make_shared_resource<json::monotonic_resource>(64 << 10); }

Result<void> CheckJson(std::string_view text);  // fails unless it is one JSON value

// Compact, members in their order, whole numbers plain, invalid UTF-8 replaced.
std::string CompactJson(const json::value& value);
std::string SortedJson(const json::value& value);  // the same with the members sorted by key
void AppendJson(std::string& text, const json::value& value);
void AppendJsonString(std::string& text, std::string_view value);

// The form of every stored document that the panel rewrites: members sorted by key in byte order, two blanks
// for each level, "<", ">" and "&" escaped, no line break at the end.
std::string WrittenJson(const json::value& value);

// Lays a text that is known to be JSON out in lines, two blanks for each level. Its values keep their bytes.
std::string IndentJson(std::string_view text);

// The members of an object as slices of the text, without parsing their values.
struct RawMember {
  std::string Key;
  std::string_view Value;
};
Result<std::vector<RawMember>> SplitJsonObject(std::string_view text);
Result<std::vector<std::string_view>> SplitJsonArray(std::string_view text);

// Look-ups in values whose shape nobody promised: null or "" when the member is missing or of another type.
// Of a value that may be changed they answer a member that may be changed.
template <class Json>
auto FindMember(Json& json, std::string_view key) -> decltype(&json.at(key)) {
  if constexpr (requires { json.if_contains(key); }) return json.if_contains(key);
  else return json.is_object() ? json.get_object().if_contains(key) : nullptr;
}
template <class Json>
auto FindObject(Json& json, std::string_view key) {
  auto* member = FindMember(json, key);
  return member ? member->if_object() : nullptr;
}
template <class Json>
auto FindArray(Json& json, std::string_view key) {
  auto* member = FindMember(json, key);
  return member ? member->if_array() : nullptr;
}
// The elements of a list, to walk through: none when it is missing.
template <class Json>
auto Elements(Json& json, std::string_view key) {
  auto* array = FindArray(json, key);
  using Element = std::remove_pointer_t<decltype(array->data())>;
  return array ? std::span<Element>(array->data(), array->size()) : std::span<Element>();
}
template <class Json>
std::string_view FindText(const Json& json, std::string_view key) {
  const json::value* member = FindMember(json, key);
  const json::string* text = member ? member->if_string() : nullptr;
  return text ? std::string_view(*text) : std::string_view();
}

// Equal by value: 5 and 5.0 are, the order of members does not count.
bool EqualJson(const json::value& a, const json::value& b);
