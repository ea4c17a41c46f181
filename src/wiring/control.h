// The wing of changes to the panel as a whole: its settings, and the state and template of its core.
#pragma once

#include "changes/control/core.h"
#include "changes/control/settings.h"
#include "wiring/access.h"
#include "wiring/core.h"

namespace wiring {

struct Control {
  struct Hooks {
    changes::PanelSettings::Hooks Settings;
    changes::CoreControl::Hooks Core;
  };
  Control(Storage& storage, Access& access, wiring::Core& core, Hooks hooks);

  changes::DomainTrial DomainTrial;
  changes::PanelSettings Settings;
  changes::CoreControl Core;
};

}  // namespace wiring
