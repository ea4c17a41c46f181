#include "wiring/servers.h"

#include "base/encoding/encoding.h"
#include "base/random.h"

namespace wiring {

Servers::Servers(Storage& storage, Hooks hooks)
    : Password(Base64Encode(RandomBytes(24), Base64::UrlUnpadded)),
      Tuic(Password),
      AmneziaWG({.RelaySecret = Password, .Environment = storage.Environment, .Now = storage.Now}),
      AmneziaWGOutbounds({.Password = Password, .Environment = storage.Environment}),
      Mtproto(storage.Environment),
      TuicSync(storage.Database, storage.Settings, Tuic, hooks.TellCore),
      AmneziaWGSync({.Database = storage.Database,
                     .Settings = storage.Settings,
                     .Servers = AmneziaWG,
                     .Outbounds = AmneziaWGOutbounds},
                    {.EgressMoved = std::move(hooks.EgressMoved), .TellCore = std::move(hooks.TellCore)}),
      MtprotoSync(storage.Database, Mtproto),
      All{&TuicSync, &MtprotoSync, &AmneziaWGSync} {}

}  // namespace wiring
