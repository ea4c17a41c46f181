/*
 * Lists the settings as fields and converts them between typed members and stored text. The tables
 * are generated from all_setting.inc, as the members are, so both follow one list. GetText and
 * SetText ask a field for its member in a given object and branch on the member's type; SetText
 * leaves the parsing to the ReadText overloads.
 */
#include "model/panel/all_setting.h"

#include "base/text/text.h"
#include "model/meanings.h"

std::span<const Field> AllSetting::Fields() {
  static constexpr Field fields[] = {
#define SETTING(type, member, key, initial, ...) Key<&AllSetting::member>(key) __VA_ARGS__,
#include "model/panel/all_setting.inc"
  };
  return fields;
}

std::span<const Field> AllSettingView::Fields() {
  // Built once, on the first call, and kept because the returned span points into it.
  static const std::vector<Field> fields =
      WithMore(AllSetting::Fields(), {
#define SECRET(member, key) Key<&AllSettingView::Has##member>("has" #member),
#include "model/panel/all_setting.inc"
                                         Key<&AllSettingView::HasApiToken>("hasApiToken"),
                                         Key<&AllSettingView::HasWarpSecret>("hasWarpSecret"),
                                         Key<&AllSettingView::HasNordSecret>("hasNordSecret")});
  return fields;
}

const Field& FieldOf(SettingMember setting) {
  // Serves only to compare addresses: the wanted field is the one whose member lies at the same
  // place in this object. Its values don't matter.
  static AllSetting any;
  const Member wanted = std::visit([](auto member) { return Member(&(any.*member)); }, setting);
  // The result isn't checked, so the setting must be in the table.
  return *std::ranges::find(AllSetting::Fields(), wanted, [](const Field& field) { return field.Of(&any); });
}

bool ReadText(const std::string& text, bool& value) {
  constexpr std::string_view yes[] = {"1", "t", "T", "true", "TRUE", "True"};
  constexpr std::string_view no[] = {"0", "f", "F", "false", "FALSE", "False"};
  const bool isYes = std::ranges::find(yes, text) != std::end(yes);
  // Other spellings, such as "yes" or "tRUE", fail before the value is touched.
  if (!isYes && std::ranges::find(no, text) == std::end(no)) return false;
  value = isYes;
  return true;
}

bool ReadText(const std::string& text, std::int64_t& value) {
  const auto read = ParseInteger(text);
  if (read) value = *read;
  return read.has_value();
}

bool ReadText(const std::string& text, std::string& value) {
  value = text;
  return true;
}

std::string GetText(const AllSetting& settings, const Field& field) {
  const Member member = field.Of(&settings);
  if (const auto* number = std::get_if<std::int64_t*>(&member)) return std::to_string(**number);
  // Both words are among those that ReadText accepts, so a stored flag can be read back.
  if (const auto* flag = std::get_if<bool*>(&member)) return **flag ? "true" : "false";
  return *std::get<std::string*>(member);
}

bool SetText(AllSetting& settings, const Field& field, const std::string& text) {
  const Member member = field.Of(&settings);
  if (const auto* number = std::get_if<std::int64_t*>(&member)) return ReadText(text, **number);
  if (const auto* flag = std::get_if<bool*>(&member)) return ReadText(text, **flag);
  return ReadText(text, *std::get<std::string*>(member));
}
