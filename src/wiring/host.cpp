#include "wiring/host.h"

#include "base/process/version.h"

namespace wiring {
namespace {

std::string probePage(const Storage& storage) {
  const std::string page = storage.Environment.Get("TOLVI_TUNNEL_PROBE_URL");
  return page.empty() ? storage.Settings.GetXrayOutboundTestUrl().value_or("") : page;
}

core::RefusedInbounds unservedBy(const Servers& servers) {
  core::RefusedInbounds unserved;
  for (const runtime::ProtocolSync* one : servers.All)
    for (const auto& [tag, reason] : one->Servers.Unserved()) unserved.push_back({tag, reason});
  return unserved;
}

}  // namespace

Host::Host(Storage& storage, Servers& servers, Core& core, Outside& outside, Hooks hooks)
    : Sponsors(storage.Environment.Get("TOLVI_SPONSORS"), outside.Documents, storage.Now),
      PanelRestart(hooks.Restart),
      PanelUpdate(storage.Settings, outside.Documents, storage.Now,
                  {.Version = GetPanelVersion(),
                   .Releases = storage.Environment.Get("TOLVI_PANEL_RELEASES"),
                   .Updater = storage.Environment.Get("TOLVI_UPDATER"),
                   .StatusFile = storage.Environment.GetDBFolderPath() + "/update-status.json"},
                  {.Updated = hooks.Replace}),
      TunnelMonitor(outside.Http,
                    {.Page = [&storage] { return probePage(storage); },
                     .Proxy = outside.Proxy,
                     .CoreRuns = [&core] { return core.Xray.IsXrayRunning(); },
                     .RestartCore = [&core] { return core.Xray.RestartXray(core::Force::Yes); }}),
      LoadChecks(host::Machine(), hooks.Publish),
      Hindrances({.Database = storage.Database,
                  .Xray = core.Xray,
                  .GetUnserved = [&servers] { return unservedBy(servers); },
                  .GetNodes = hooks.GetNodes,
                  .GetBeyondIPs = hooks.GetBeyondIPs,
                  .HasRefusedDevice = hooks.HasRefusedDevice},
                 [&storage] { return storage.GetPresent().Earliest; }),
      Monitor({.Environment = storage.Environment,
               .Database = storage.Database,
               .Settings = storage.Settings,
               .Xray = core.Xray,
               .Http = outside.Http,
               .Echoes = host::EchoServices::Of(storage.Environment)},
              {.Publish = hooks.Publish,
               .AmneziaWGRuns = [&servers] { return servers.AmneziaWG.HasRunning(); },
               .GetUnserved = [&servers] { return unservedBy(servers); },
               .GetDiskLack = [&storage] { return storage.Reserve.Lacks(); },
               .HasClockJumped = [&storage] { return storage.GetPresent().HasJumped; },
               .GetTroubles = hooks.GetTroubles,
               .GetBeyondIPs = [this] { return Hindrances.BeyondIPs(); }},
              storage.Now) {}

}  // namespace wiring
