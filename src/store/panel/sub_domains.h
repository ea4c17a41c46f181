// The names under which apps ask for their subscriptions. When the operator changes the domain, the apps
// still have the former one, and learn the new one only when they are answered.
#pragma once

#include "store/panel/settings.h"

namespace store {

// Returns the domain and those before it. "" among them stands for any name.
Result<std::vector<std::string>> GetSubDomains(const Settings& settings);

// Call it when the domain has been changed from this one.
Result<void> NoteFormerSubDomain(Settings& settings, const std::string& before);

}  // namespace store
