// The wing that takes committed changes to where they are served: this panel's core and servers, or a node.
#pragma once

#include "runtime/node/panel_router.h"
#include "runtime/node/resets.h"
#include "store/nodes/mtls.h"
#include "wiring/outside.h"

namespace wiring {

struct Runtime {
  Runtime(Storage& storage, Servers& servers, Core& core, Outside& outside);

  store::NodeMtls NodeMtls;
  runtime::Leadership Leadership;
  const runtime::NodeTransport NodeTransport;
  runtime::PanelRouter Router;
  runtime::NodeResets NodeResets;
};

}  // namespace wiring
