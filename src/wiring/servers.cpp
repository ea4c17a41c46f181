#include "wiring/servers.h"

#include "base/encoding.h"
#include "base/random.h"

namespace wiring {
namespace {

std::string newPassword() { return Base64Encode(RandomBytes(24), Base64::UrlUnpadded); }

}  // namespace

Servers::Servers(Storage& storage, Hooks hooks)
    : TuicPassword(newPassword()),
      AmneziaWGPassword(newPassword()),
      Tuic(RelayGates, TuicPassword),
      AmneziaWG({.Gates = RelayGates,
                 .RelayPassword = AmneziaWGPassword,
                 .Environment = storage.Environment,
                 .Now = storage.Now}),
      AmneziaWGOutbounds({.Password = AmneziaWGPassword, .Environment = storage.Environment}),
      Mtproto(storage.Environment),
      TuicSync(storage.Database, storage.Settings, Tuic),
      AmneziaWGSync({.Database = storage.Database,
                     .Settings = storage.Settings,
                     .Servers = AmneziaWG,
                     .Outbounds = AmneziaWGOutbounds},
                    {.EgressMoved = std::move(hooks.EgressMoved)}),
      MtprotoSync(storage.Database, Mtproto) {}

}  // namespace wiring
