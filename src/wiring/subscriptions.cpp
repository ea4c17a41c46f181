#include "wiring/subscriptions.h"

namespace wiring {

Subscriptions::Subscriptions(Storage& storage, Outside& outside)
    : Inbounds(storage.Database, storage.Now),
      External(
          {.Http = outside.Http, .Writer = storage.Writer, .Settings = storage.Settings, .Now = storage.Now}),
      Collector({.Database = storage.Database,
                 .Settings = storage.Settings,
                 .Inbounds = Inbounds,
                 .External = External,
                 .Now = storage.Now}),
      Routing(storage.Settings, outside.Http, storage.Now),
      JsonRouting(Routing) {}

}  // namespace wiring
