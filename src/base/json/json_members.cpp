/*
 * Reads, converts and edits members of JSON values whose shape isn't known beforehand. Readers
 * turn a mismatch into an empty result, such as a static null or 0, and writers change the given
 * object in place. The walk over nested objects alternates between two functions, one for an
 * object's members and one for whatever value a member holds.
 */
#include "base/json/json_members.h"

#include <cmath>

#include "base/text/text.h"

namespace {

// An element of an array has no key, so `visit` isn't called for it, only for objects further in:
// {"a": [{"b": {}}]} reports b alone.
void visitInside(json::value& value, const std::function<void(std::string_view, json::object&)>& visit) {
  if (value.is_object()) return VisitObjects(value.get_object(), visit);
  if (!value.is_array()) return;
  for (json::value& element : value.get_array()) visitInside(element, visit);
}

}  // namespace

std::string FoldedKey(std::string_view key) {
  std::string folded = LowerAscii(key);
  // Both letters take several bytes in UTF-8 and shrink to one, so starting the search over can't
  // find the same one again.
  for (const auto& [letter, plain] : {std::pair<std::string_view, char>("ſ", 's'), {"\u212A", 'k'}})
    for (std::size_t at; (at = folded.find(letter)) != folded.npos;)
      folded.replace(at, letter.size(), 1, plain);
  return folded;
}

const json::value& FirstOf(const json::value& parent, std::string_view key) {
  static const json::value missing;
  const auto elements = Elements(parent, key);
  return elements.empty() ? missing : elements.front();
}

std::string_view TextOf(const json::value* value) {
  return value && value->is_string() ? std::string_view(value->get_string()) : std::string_view();
}

std::vector<std::string> TextsOf(const json::value& value) {
  if (value.is_string()) return CommaList(value.get_string());
  std::vector<std::string> texts;
  if (value.is_array())
    for (const json::value& element : value.get_array())
      if (!TextOf(&element).empty()) texts.emplace_back(element.get_string());
  return texts;
}

std::int64_t IntegerOf(const json::value& value) {
  if (value.is_string()) return ParseInteger(value.get_string()).value_or(0);
  if (value.is_int64()) return value.get_int64();
  const double* number = value.if_double();
  // Converting a double outside the range is undefined, hence the bound. NaN fails the comparison
  // and gives 0, too.
  return number && std::abs(*number) < 0x1p63 ? static_cast<std::int64_t>(*number) : 0;
}

std::int64_t PositiveInteger(const json::value& object, std::string_view key) {
  const json::value& number = At(object, key);
  // The check keeps out strings, which IntegerOf would parse: "5" gives 0 here, as do -3 and 0.9.
  return number.is_number() ? std::max<std::int64_t>(IntegerOf(number), 0) : 0;
}

json::object& EnsureObject(json::object& parent, std::string_view key) {
  json::value& member = parent[key];
  return member.is_object() ? member.get_object() : member.emplace_object();
}

bool RenameMember(json::object& object, std::string_view from, std::string_view to) {
  const json::value* old = object.if_contains(from);
  if (!old) return false;
  // Copied first, as the erase destroys what `old` points to. The emplace then leaves an existing
  // `to` as it is.
  json::value value = *old;
  object.erase(from);
  object.emplace(to, std::move(value));
  return true;
}

void SetIfGiven(json::object& object, std::string_view key, std::string_view text) {
  if (!text.empty()) object[key] = text;
}

void SetIfGiven(json::object& object, std::string_view key, const std::vector<std::string>& texts) {
  if (!texts.empty()) object[key] = json::array(texts.begin(), texts.end());
}

void SetIfGiven(json::object& object, std::string_view key, json::object value) {
  if (!value.empty()) object[key] = std::move(value);
}

void VisitObjects(json::object& root, const std::function<void(std::string_view, json::object&)>& visit) {
  for (auto& member : root) {
    // The descent follows the call, so it covers members that `visit` has just added. `visit` must
    // not add or remove members of an enclosing object, over which a loop still runs.
    if (json::object* object = member.value().if_object()) visit(member.key(), *object);
    visitInside(member.value(), visit);
  }
}
