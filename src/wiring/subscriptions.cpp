#include "wiring/subscriptions.h"

#include "net/address_guard.h"
#include "net/own_address.h"
#include "wiring/environment.h"

namespace wiring {
namespace {

constexpr int connections = 4;

// Behind a translation of addresses, the machine's own isn't the one that others reach.
std::string ownAddress(host::PublicAddress& address) {
  const std::string known = address.Known().IPv4;
  return net::Address::Parse(known) ? known : net::OwnAddress();
}

}  // namespace

Subscriptions::Subscriptions(Storage& storage, Outside& outside, Host& host)
    : Database(storage.Database, connections),
      Inbounds(storage.Database, storage.Now),
      External({.Http = outside.Http,
                .Database = Database,
                .Writer = storage.Writer,
                .Settings = storage.Settings,
                .Folder = storage.Environment.GetDBFolderPath() + "/external",
                .Now = storage.Now}),
      Collector({.Database = Database,
                 .Settings = storage.Settings,
                 .Inbounds = Inbounds,
                 .External = External,
                 // Apps keep for hours what they get, also that somebody has expired.
                 .Now = [&storage] { return storage.GetPresent().Earliest; },
                 .OwnAddress = [&host] { return ownAddress(host.Monitor.PublicAddress); }}),
      Routing(storage.Settings, outside.Http, storage.Now),
      JsonRouting(Routing),
      Fetches(storage.Writer, storage.Now),
      Links(Collector),
      Happ(storage.Database, storage.Settings, KeysFolder(storage.Environment)) {}

}  // namespace wiring
