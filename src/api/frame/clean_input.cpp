/*
 * Finds the texts of a record that cleaning would alter and returns the top-level members that
 * hold them, already cleaned. A text that the stored record also holds is left alone.
 */
#include "api/frame/clean_input.h"

#include <set>

#include "base/text/text.h"

namespace api {
namespace {

// Whether blanks at the ends of such a member are a part of it.
bool isVerbatim(std::string_view key) {
  constexpr std::string_view names[] = {"pass", "auth", "comment", "nameprefix"};
  const std::string name = LowerAscii(key);
  return name.ends_with("password") || std::ranges::find(names, name) != std::end(names);
}

// Visits texts at any depth. A verbatim key shields everything below it, but only keys of nested
// objects are tested here, so CleanedMembers tests the top level itself.
void forEachText(json::value& value, const std::function<void(json::string& text)>& visit) {
  if (json::string* text = value.if_string()) visit(*text);
  if (json::array* list = value.if_array())
    for (json::value& element : *list) forEachText(element, visit);
  if (json::object* object = value.if_object())
    for (auto& [key, member] : *object)
      if (!isVerbatim(key)) forEachText(member, visit);
}

// A missing or unreadable record gives an empty set, so that every text is then cleaned.
std::set<std::string> textsIn(const Result<RawJson>& record) {
  std::set<std::string> texts;
  auto value = record ? ParseJson(record->Text) : Result<json::value>(nullptr);
  if (value) forEachText(*value, [&](const json::string& text) { texts.emplace(text); });
  return texts;
}

}  // namespace

json::object CleanedMembers(const RawJson& record, const std::function<Result<RawJson>()>& stored) {
  json::object changed;
  std::optional<std::set<std::string>> kept;
  for (auto& [key, member] : ParseJsonObject(record.Text).value_or(json::object())) {
    if (isVerbatim(key)) continue;
    bool isChanged = false;
    forEachText(member, [&](json::string& text) {
      const std::string meant = AsMeant(text);
      if (meant == std::string_view(text)) return;
      if (!kept) kept = textsIn(stored());
      // Compares with all stored texts, not just those of the same member, so an old text may also
      // move to another field unchanged.
      if (kept->contains(std::string(text))) return;
      text = meant;
      isChanged = true;
    });
    if (isChanged) changed[key] = std::move(member);
  }
  return changed;
}

}  // namespace api
