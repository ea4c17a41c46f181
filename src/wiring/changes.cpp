#include "wiring/changes.h"

namespace wiring {

Changes::Changes(Storage& storage, Servers& servers, Core& core, runtime::Router& router,
                 const changes::Hooks& hooks)
    : Router(router),
      Hooks(hooks),
      Tombstones(SteadyClock),
      Tables(Tombstones),
      InboundClients({.Database = storage.Database,
                      .Writer = storage.Writer,
                      .Settings = storage.Settings,
                      .Tables = Tables,
                      .Router = router,
                      .Locks = Locks,
                      .EgressPort = [&servers] { return servers.AmneziaWGOutbounds.EgressPort(); }},
                     hooks, storage.Now),
      Directory(storage.Database, storage.Writer, InboundClients, ClientLocks, Tombstones, core.Template,
                hooks, storage.Now),
      BulkClients(storage.Database, storage.Writer, InboundClients, ClientLocks, Tombstones, storage.Settings,
                  hooks, storage.Now),
      ClientResets(storage.Database, storage.Writer, ClientLocks, hooks),
      ClientTransfer(storage.Database, storage.Writer, storage.Settings, BulkClients, ClientLocks, Tombstones,
                     hooks, storage.Now),
      Groups(storage.Database, storage.Writer, ClientLocks, hooks),
      Hosts(storage.Writer, hooks),
      SubBalancers(storage.Writer),
      Devices(storage.Database, storage.Now),
      Certificates(storage.Now),
      Inbounds({.Database = storage.Database,
                .Writer = storage.Writer,
                .Settings = storage.Settings,
                .Tables = Tables,
                .Trials = core.Trials,
                .Router = router,
                .Locks = Locks,
                .ClientLocks = ClientLocks,
                .Certificates = Certificates,
                .Environment = storage.Environment,
                .KernelModeLacks = [&servers] { return servers.KernelReadiness.Lacks(); },
                .HoldsPort =
                    [&servers](std::int64_t id, std::int64_t port) {
                      return std::ranges::any_of(
                          servers.All, [&](const auto* one) { return one->Servers.HoldsPort(id, port); });
                    },
                .EgressPort = [&servers] { return servers.AmneziaWGOutbounds.EgressPort(); }},
               hooks, storage.Now) {}

}  // namespace wiring
