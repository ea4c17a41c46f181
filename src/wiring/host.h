// The wing of the machine's figures, and of the panel's own restart and update.
#pragma once

#include "host/hindrances.h"
#include "host/load_checks.h"
#include "host/monitor.h"
#include "host/panel_restart.h"
#include "host/panel_update.h"
#include "host/sponsors.h"
#include "host/tunnel_monitor.h"
#include "wiring/outside.h"

namespace wiring {

struct Host {
  // No hook may block, except for GetRefusals.
  struct Hooks {
    std::function<void(Event)> Publish;
    std::function<void()> Restart;  // asks for a restart of the web server
    std::function<void()> Replace;  // asks the process to end and start the updated executable
    std::function<host::Troubles()> GetTroubles;  // see host::Monitor::Hooks

    // See host::Hindrances::Sources.
    std::function<std::map<std::int64_t, NodeService>()> GetNodes;
    std::function<std::set<std::string>()> GetBeyondIPs;
    std::function<Result<std::map<std::string, DeviceRefusals>>(const std::vector<std::string>&)> GetRefusals;
  };
  Host(Storage& storage, Servers& servers, Core& core, Outside& outside, Hooks hooks);

  host::Sponsors Sponsors;
  host::PanelRestart PanelRestart;
  host::PanelUpdate PanelUpdate;
  host::TunnelMonitor TunnelMonitor;
  host::LoadChecks LoadChecks;
  host::Hindrances Hindrances;
  host::Monitor Monitor;
};

}  // namespace wiring
