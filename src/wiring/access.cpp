#include "wiring/access.h"

namespace wiring {

Access::Access(Storage& storage, store::SettingsPage::Hooks hooks)
    : Users(storage.Database, storage.Writer, storage.Settings, storage.Now, net::CheckLogin),
      ApiTokens(storage.Database, storage.Writer, storage.Now),
      SettingsPage(storage.Database, storage.Writer, storage.Settings, std::move(hooks)) {}

}  // namespace wiring
