#include "wiring/traffic.h"

namespace wiring {
namespace {

changes::ServerTraffic::Sources sourcesOf(const char* protocol, Storage& storage, Core& core,
                                          changes::Charge& charge) {
  return {
      .Writer = storage.Writer,
      .Xray = core.Xray,
      .Charge = charge,
      .JournalFolder = fmt::format("{}/{}-traffic-journal", storage.Environment.GetDBFolderPath(), protocol)};
}

changes::ServerTraffic::Servers tuicServers(Servers& servers) {
  return {.Protocol = "tuic",
          .ApplyAll = [&servers] { return servers.TuicSync.ApplyAll(); },
          .Collect = [&servers] { return servers.Tuic.CollectClientTraffic(); },
          .GetActiveClients = [&servers] { return servers.Tuic.GetActiveClients(std::chrono::seconds(30)); }};
}

changes::ServerTraffic::Servers mtprotoServers(Servers& servers) {
  return {.Protocol = "mtproto",
          .ApplyAll = [&servers] { return servers.MtprotoSync.ApplyAll(); },
          .Collect = [&servers] { return servers.Mtproto.CollectClientTraffic(); },
          .GetActiveClients = [&servers] { return servers.Mtproto.GetOnlineClients(); }};
}

changes::ServerTraffic::Servers amneziawgServers(Servers& servers) {
  return {.Protocol = "amneziawg",
          .ApplyAll = [&servers] { return servers.AmneziaWGSync.ApplyAll(); },
          .Collect = [&servers] { return servers.AmneziaWG.CollectClientTraffic(); },
          .GetActiveClients = [&servers] { return servers.AmneziaWG.GetActiveClients(); }};
}

store::ClientIpsByEmail clientsOf(const Servers& servers) {
  servers::ClientIPs clients = servers.AmneziaWG.GetClientIPs();
  for (const auto& [email, sightings] : servers.Tuic.GetClientIPs())
    for (const auto& [address, seen] : sightings) servers::AddSighting(clients, email, address, seen);
  store::ClientIpsByEmail entries;
  for (const auto& [email, sightings] : clients)
    for (const auto& [address, seen] : sightings) entries[email].push_back({address, seen});
  return entries;
}

std::shared_ptr<core::Connections> connectionsOf(const core::XrayService& xray) {
  const auto process = xray.CurrentProcess();
  return process ? process->GetConnections() : nullptr;
}

}  // namespace

Traffic::Traffic(Storage& storage, Servers& servers, Core& core, Outside& outside, Changes& changes)
    : Charge({.Database = storage.Database,
              .Writer = storage.Writer,
              .Settings = storage.Settings,
              .Xray = core.Xray,
              .Router = changes.Router,
              .Locks = changes.Locks},
             changes.Hooks),
      CoreTraffic({.Writer = storage.Writer,
                   .Settings = storage.Settings,
                   .Xray = core.Xray,
                   .Charge = Charge,
                   .Http = outside.Http},
                  storage.Now),
      TuicTraffic(sourcesOf("tuic", storage, core, Charge), tuicServers(servers), storage.Now),
      MtprotoTraffic(sourcesOf("mtproto", storage, core, Charge), mtprotoServers(servers), storage.Now),
      AmneziaWGTraffic(sourcesOf("amneziawg", storage, core, Charge), amneziawgServers(servers), storage.Now),
      PeriodicResets(
          {.Database = storage.Database, .Inbounds = changes.Inbounds, .ClientResets = changes.ClientResets},
          storage.Now),
      DepletedClients({.Writer = storage.Writer,
                       .Tables = changes.Tables,
                       .Template = core.Template,
                       .Router = changes.Router,
                       .ClientLocks = changes.ClientLocks},
                      changes.Hooks),
      Disconnector({.Database = storage.Database,
                    .Writer = storage.Writer,
                    .Router = changes.Router,
                    .Locks = changes.Locks,
                    .GetConnections = [&core] { return connectionsOf(core.Xray); }},
                   changes.Hooks),
      IpLimit({.Environment = storage.Environment,
               .Database = storage.Database,
               .Settings = storage.Settings,
               .Disconnector = Disconnector,
               .GetOnlineUsers = [&core] { return core.Xray.GetOnlineUsers(); },
               .GetServerClients = [&servers] { return clientsOf(servers); }},
              storage.Now),
      LdapSync(
          {.Database = storage.Database, .Settings = storage.Settings, .BulkClients = changes.BulkClients},
          storage.Now) {}

}  // namespace wiring
