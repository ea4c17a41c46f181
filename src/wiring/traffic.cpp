/*
 * Builds the services that count traffic and enforce limits, and hands them what they work with.
 * They are initialised in the order of the header, so Charge exists before the core's job and the
 * entries of OwnServers take it. The IP limit gets callbacks instead of services: through them it
 * reads sightings from both the live core and the panel's own servers, and acts on both, for the
 * servers by way of the two helpers that go over Servers::All.
 */
#include "wiring/traffic.h"

namespace wiring {
namespace {

// A deque builds its elements in place and doesn't move them when it grows, so a ServerTraffic
// needs to be neither copied nor moved here.
std::deque<changes::ServerTraffic> trafficOf(Servers& servers, const Storage& storage,
                                             const changes::ServerTraffic::Sources& sources) {
  std::deque<changes::ServerTraffic> traffic;
  for (runtime::ProtocolSync* sync : servers.All) traffic.emplace_back(sources, *sync, storage.Now);
  return traffic;
}

// Two servers can have seen a client at the same address. The sightings are merged by email and
// address first, so that this makes one entry and not two in the list that the IP limit gets.
store::ClientIpsByEmail clientsOf(const Servers& servers) {
  servers::ClientIPs clients;
  for (const runtime::ProtocolSync* one : servers.All)
    for (const auto& [email, sightings] : one->Servers.GetClientIPs())
      for (const auto& [address, seen] : sightings) servers::AddSighting(clients, email, address, seen);
  store::ClientIpsByEmail entries;
  for (const auto& [email, sightings] : clients)
    for (const auto& [address, seen] : sightings) entries[email].push_back({address, seen});
  return entries;
}

// Also true if no server has seen the client at this address, as there is nothing to end then.
// There is no early return, so a server that fails doesn't keep the later ones from being asked.
bool endOnServers(Servers& servers, const core::LiveCore::Visit& visit) {
  bool all = true;
  for (runtime::ProtocolSync* one : servers.All) {
    const servers::ClientIPs clients = one->Servers.GetClientIPs();
    const auto client = clients.find(visit.Email);
    if (client != clients.end() && client->second.contains(visit.Address))
      all &= one->Servers.EndFrom(visit.Email, visit.Address);
  }
  return all;
}

}  // namespace

// The callbacks below hold references or pointers to the core, the servers and the HTTP client,
// which must therefore outlive this wing and stay where they are.
Traffic::Traffic(Storage& storage, Servers& servers, Core& core, Outside& outside, Changes& changes)
    : Charge({.Environment = storage.Environment,
              .Database = storage.Database,
              .Writer = storage.Writer,
              .Settings = storage.Settings,
              .Xray = core.Xray,
              .Router = changes.Router,
              .Locks = changes.Locks},
             changes.Hooks),
      Report({.Settings = storage.Settings, .Send = std::bind_front(&net::HttpClient::Send, &outside.Http)},
             SteadyClock),
      CoreTraffic({.Writer = storage.Writer, .Xray = core.Xray, .Charge = Charge, .Report = Report},
                  storage.Now),
      OwnServers(
          trafficOf(servers, storage, {.Writer = storage.Writer, .Xray = core.Xray, .Charge = Charge})),
      PeriodicResets({.Database = storage.Database,
                      .Settings = storage.Settings,
                      .Inbounds = changes.Inbounds,
                      .ClientResets = changes.ClientResets,
                      .EnforceLimits = changes.Hooks.EnforceLimits},
                     storage.GetPresent),
      IpLimit({.Environment = storage.Environment,
               .Database = storage.Database,
               .Settings = storage.Settings,
               .GetOnlineUsers = [&core] { return core::GetOnlineUsers(core.Xray.Latest()); },
               .TakeSightings = std::bind_front(&core::LiveCore::TakeSightings, &core.Xray.Live()),
               .KeepOut = std::bind_front(&core::LiveCore::KeepOut, &core.Xray.Live()),
               .LetIn = std::bind_front(&core::LiveCore::LetIn, &core.Xray.Live()),
               .TidyUp = std::bind_front(&core::LiveCore::TidyUp, &core.Xray.Live()),
               .GetServerClients = [&servers] { return clientsOf(servers); },
               .EndOnServers = [&servers](const auto& visit) { return endOnServers(servers, visit); }},
              storage.Now),
      LdapSync(
          {.Database = storage.Database, .Settings = storage.Settings, .BulkClients = changes.BulkClients},
          storage.GetPresent) {}

}  // namespace wiring
