#include "wiring/host.h"

#include "base/process/version.h"
#include "base/text/text.h"
#include "store/inbounds/served.h"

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

// Returns the REALITY inbounds whose clients can't connect by what the pages tell, which is silent about a
// short outage of a site.
core::RefusedInbounds withoutSite(db::Handle& database, const host::Troubles& troubles) {
  const auto told = troubles.find(host::Part::Reality);
  core::RefusedInbounds inbounds;
  if (told == troubles.end() || told->second.empty()) return inbounds;
  for (const Inbound& inbound : store::GetServedStreams(database).value_or(std::vector<Inbound>())) {
    const std::string beginning = fmt::format("inbound {}: ", Quoted(inbound.Tag));
    for (const std::string_view line : LinesOf(told->second))
      if (line.starts_with(beginning)) inbounds.push_back({inbound.Tag, std::string(line)});
  }
  return inbounds;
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
                  .GetUnserved =
                      [&storage, &servers, troubles = hooks.GetTroubles] {
                        core::RefusedInbounds unserved = unservedBy(servers);
                        std::ranges::move(withoutSite(storage.Database, troubles()),
                                          std::back_inserter(unserved));
                        return unserved;
                      },
                  .GetNodes = hooks.GetNodes,
                  .GetBeyondIPs = hooks.GetBeyondIPs,
                  .GetRefusals = hooks.GetRefusals},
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
