#include "wiring/nodes.h"

namespace wiring {

Nodes::Nodes(Storage& storage, Core& core, Host& host, Runtime& runtime, Hooks hooks)
    : Registry({.Database = storage.Database,
                .Writer = storage.Writer,
                .Settings = storage.Settings,
                .Codec = storage.Codec,
                .Router = runtime.Router,
                .Online = core.Xray.Online(),
                .History = host.Monitor.SystemHistory},
               storage.Now),
      Prober(runtime.NodeTransport, core.Xray, storage.Now),
      Tree(Registry, storage.Database, storage.Settings, core.Xray.Online(), storage.Now),
      Heartbeats(storage.Database, storage.Writer, storage.Settings, host.Monitor.SystemHistory),
      HeartbeatJob({.Database = storage.Database,
                    .Writer = storage.Writer,
                    .Settings = storage.Settings,
                    .Router = runtime.Router,
                    .Prober = Prober,
                    .Heartbeats = Heartbeats,
                    .Tree = Tree},
                   std::move(hooks.Publish)) {}

}  // namespace wiring
