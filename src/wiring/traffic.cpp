#include "wiring/traffic.h"

namespace wiring {

Traffic::Traffic(Storage& storage, Core& core, Outside& outside, Changes& changes)
    : Charge({.Writer = storage.Writer,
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
      PeriodicResets({.Database = storage.Database,
                      .Writer = storage.Writer,
                      .Inbounds = changes.Inbounds,
                      .ClientResets = changes.ClientResets},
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
                    .Locks = changes.Locks},
                   changes.Hooks),
      IpLimit({.Environment = storage.Environment,
               .Database = storage.Database,
               .Settings = storage.Settings,
               .Disconnector = Disconnector,
               .GetOnlineUsers = [&core] { return core.Xray.GetOnlineUsers(); }},
              storage.Now),
      LdapSync(
          {.Database = storage.Database, .Settings = storage.Settings, .BulkClients = changes.BulkClients},
          storage.Now) {}

}  // namespace wiring
