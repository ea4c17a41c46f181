// The rules for the panel's settings. SettingsPage applies them to whatever changes a setting.
#pragma once

#include <functional>

#include "model/panel/all_setting.h"

namespace store {

struct SettingRule {
  // The settings that it is about. An error that blames none of them counts for the first that changes.
  std::vector<SettingMember> Settings;

  // Fails if the settings break the rule. Otherwise it also brings their values into the normal form.
  std::function<Result<void>(AllSetting&)> Check;
};

// Returns the rules that depend on nothing but the settings. `panelPort` is the port that the panel would
// listen on, which may differ from WebPort.
std::vector<SettingRule> PlainSettingRules(std::int64_t panelPort);

}  // namespace store
