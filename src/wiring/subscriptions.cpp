#include "wiring/subscriptions.h"

#include "base/threads/guarded.h"
#include "net/address_guard.h"
#include "net/own_hosts.h"
#include "wiring/outside.h"

namespace wiring {
namespace {

constexpr int connections = 4;

// The machine's address as of the last ten seconds. Finding it takes a socket, and each fetch may need it.
class RecentAddress {
 public:
  std::string Get() {
    const auto found = found_.Lock();
    if (const auto now = std::chrono::steady_clock::now(); now >= found->End)
      *found = {net::OwnAddress(), now + std::chrono::seconds(10)};
    return found->Address;
  }

 private:
  struct Found {
    std::string Address;
    std::chrono::steady_clock::time_point End;
  };
  Guarded<Found> found_;
};

// Behind a translation of addresses, the machine's own isn't the one that others reach.
std::function<std::string()> nameOrAddressOf(Host& host) {
  return [&address = host.Monitor.PublicAddress, own = std::make_shared<RecentAddress>()] {
    if (std::string name = address.KnownName(); !name.empty()) return name;
    const std::string known = address.Known().IPv4;
    return net::Address::Parse(known) ? known : own->Get();
  };
}

}  // namespace

Subscriptions::Subscriptions(Storage& storage, Outside& outside, Host& host, const web::Languages& languages)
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
                 .Languages = languages,
                 // Apps keep for hours what they get, also that somebody has expired.
                 .Now = [&storage] { return storage.GetPresent().Earliest; },
                 .ServicesOf = [&host](auto& emails) { return host.Hindrances.ServicesOf(emails); },
                 .OwnHost = nameOrAddressOf(host)}),
      Routing(storage.Settings, outside.Http, storage.Now),
      JsonRouting(Routing),
      Fetches(storage.Writer, storage.Now),
      Links(Collector),
      Happ(storage.Database, storage.Settings, KeysFolder(storage.Environment)) {}

}  // namespace wiring
