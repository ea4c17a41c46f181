#include "wiring/subscriptions.h"

#include "wiring/environment.h"

namespace wiring {
namespace {

constexpr int connections = 4;

}  // namespace

Subscriptions::Subscriptions(Storage& storage, Outside& outside)
    : Database(storage.Database, connections),
      Inbounds(storage.Database, storage.Now),
      External(
          {.Http = outside.Http, .Writer = storage.Writer, .Settings = storage.Settings, .Now = storage.Now}),
      Collector({.Database = Database,
                 .Settings = storage.Settings,
                 .Inbounds = Inbounds,
                 .External = External,
                 // Apps keep for hours what they get, also that somebody has expired.
                 .Now = [&storage] { return storage.GetPresent().Earliest; }}),
      Routing(storage.Settings, outside.Http, storage.Now),
      JsonRouting(Routing),
      Fetches(storage.Writer, storage.Now),
      Links(Collector),
      Happ(storage.Database, storage.Settings, KeysFolder(storage.Environment)) {}

}  // namespace wiring
