// The wing of the other panels that this one manages: their registry, how they are, and keeping them in step.
// It works in the background, on top of all other services.
#pragma once

#include "nodes/master_calls.h"
#include "nodes/setup.h"
#include "nodes/sync/job.h"
#include "web/changing_answers.h"
#include "wiring/host.h"
#include "wiring/runtime.h"
#include "wiring/traffic.h"

namespace wiring {

struct Nodes {
  // `publish` must not block.
  Nodes(Storage& storage, Core& core, Host& host, Runtime& runtime, Changes& changes, Traffic& traffic,
        std::function<void(Event)> publish);

  nodes::SyncStates SyncStates;
  nodes::Registry Registry;
  const nodes::Prober Prober;
  nodes::Tree Tree;
  nodes::Heartbeats Heartbeats;
  nodes::Setup Setup;
  nodes::NodeHeartbeatJob HeartbeatJob;
  nodes::Merger Merger;
  nodes::Copies Copies;
  nodes::ToldCalendars ToldCalendars;
  nodes::NodeSync Sync;
  nodes::NodeTrafficSyncJob TrafficSyncJob;

  // Of this panel as a node.
  web::ChangingAnswers Reports;
  nodes::MasterCalls MasterCalls;
};

}  // namespace wiring
