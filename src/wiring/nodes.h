// The wing of the other panels that this one manages: their registry, and how they are.
#pragma once

#include "nodes/heartbeat.h"
#include "wiring/host.h"
#include "wiring/runtime.h"

namespace wiring {

struct Nodes {
  struct Hooks {
    std::function<void(Event)> Publish;  // must not block
  };
  Nodes(Storage& storage, Core& core, Host& host, Runtime& runtime, Hooks hooks);

  nodes::Registry Registry;
  const nodes::Prober Prober;
  nodes::Tree Tree;
  nodes::Heartbeats Heartbeats;
  nodes::NodeHeartbeatJob HeartbeatJob;
};

}  // namespace wiring
