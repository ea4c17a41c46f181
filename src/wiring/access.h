// The wing of authentication (users and API tokens) and of the settings page.
#pragma once

#include "store/panel/api_tokens.h"
#include "store/panel/settings_page.h"
#include "store/panel/users.h"
#include "wiring/storage.h"

namespace wiring {

struct Access {
  // The maintenance commands build it without hooks.
  explicit Access(Storage& storage, store::SettingsPage::Hooks hooks = {});

  store::Users Users;
  store::ApiTokens ApiTokens;
  store::SettingsPage SettingsPage;
};

}  // namespace wiring
