#include "wiring/control.h"

namespace wiring {

Control::Control(Storage& storage, Access& access, wiring::Core& core, Hooks hooks)
    : DomainTrial(storage.Settings),
      Settings({access.SettingsPage, storage.Settings, access.Users, core.Xray, DomainTrial},
               std::move(hooks.Settings)),
      Core(storage.Settings, core.Template, core.Xray, std::move(hooks.Core)) {}

}  // namespace wiring
