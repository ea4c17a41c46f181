// What the rows of the settings table mean before anybody wrote them, and which of them are secrets.
#pragma once

#include <map>
#include <span>
#include <string>

#include "base/environment.h"

namespace store {

// Texts by key. Those that are random are drawn anew by each call.
std::map<std::string, std::string> SettingDefaults(const Environment& environment);

// A row that is encrypted while the operator provides a key.
struct SecretSetting {
  const char* Key;
  const char* Place;  // what its text is sealed for

  static std::span<const SecretSetting> All();
  static const SecretSetting* Find(std::string_view key);  // null when the row stays plain
};

}  // namespace store
