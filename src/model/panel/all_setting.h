// Every setting of the settings page, with its default. A setting's JSON name is also its key in the table
// `settings`. all_setting.inc lists them, with their units.
#pragma once

#include "base/json/fields.h"

struct AllSetting {
#define SETTING(type, member, key, initial, ...) type member = initial;
#include "model/panel/all_setting.inc"

  static std::span<const Field> Fields();
};

// The settings as they are sent to the settings page: secrets are blanked, and flags show which of them are
// set.
struct AllSettingView : AllSetting {
#define SECRET(member, key) bool Has##member = false;
#include "model/panel/all_setting.inc"
  bool HasApiToken = false;
  bool HasWarpSecret = false;
  bool HasNordSecret = false;

  static std::span<const Field> Fields();
};

// Any member of AllSetting, such as &AllSetting::WebPort.
using SettingMember = std::variant<std::string AllSetting::*, std::int64_t AllSetting::*, bool AllSetting::*>;

const Field& FieldOf(SettingMember setting);

// Returns "webPort" for &AllSetting::WebPort.
inline const char* KeyOf(SettingMember setting) { return FieldOf(setting).Json; }

// Returns a setting in the text form in which it is stored. `field` is one of AllSetting::Fields().
std::string GetText(const AllSetting& settings, const Field& field);

// Parses a stored text into a setting. Returns false, and changes nothing, if the text doesn't parse.
bool SetText(AllSetting& settings, const Field& field, const std::string& text);

// Parses the stored text of a setting: a bool in its usual spellings ("true", "T", "1", ...), a decimal
// integer, or any string. Returns false, and leaves `value` unchanged, if the text doesn't parse.
bool ReadText(const std::string& text, bool& value);
bool ReadText(const std::string& text, std::int64_t& value);
bool ReadText(const std::string& text, std::string& value);
