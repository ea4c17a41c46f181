#include "api/frame/services.h"

#include "wiring/wings.h"

namespace api {

Services::Services(wiring::Wings& wings, wiring::Notify& notify, const web::Sessions& sessions, api::Hub& hub,
                   api::Repeats& repeats)
    : Storage(wings.Storage),
      Access(wings.Access),
      Servers(wings.Servers),
      Core(wings.Core),
      Changes(wings.Changes),
      Control(wings.Control),
      Host(wings.Host),
      Outbounds(wings.Outbounds),
      Runtime(wings.Runtime),
      Nodes(wings.Nodes),
      Subscriptions(wings.Subscriptions),
      Upkeep(wings.Upkeep),
      Notify(notify),
      Languages(wings.Languages),
      Sessions(sessions),
      Hub(hub),
      Repeats(repeats),
      Now(wings.Storage.Now),
      RestartPanel(
          [&wings](std::chrono::milliseconds delay) { wings.Host.PanelRestart.RestartPanel(delay); }) {}

}  // namespace api
