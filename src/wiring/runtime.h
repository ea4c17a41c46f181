// The wing that takes committed changes to where they are served: this panel's core and servers, or a node.
#pragma once

#include "runtime/panel_router.h"
#include "wiring/core.h"

namespace wiring {

struct Runtime {
  Runtime(Storage& storage, Core& core);

  runtime::PanelRouter Router;
};

}  // namespace wiring
