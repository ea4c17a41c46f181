// Keeps the AmneziaWG servers in step with the stored inbounds, and the tunnels behind the core's AmneziaWG
// outbounds with the stored template.
#pragma once

#include "runtime/servers/sync.h"
#include "servers/amneziawg/outbounds.h"
#include "servers/amneziawg/servers.h"
#include "store/panel/settings.h"

namespace runtime {

class AmneziaWGSync final : public ServerSync<servers::amneziawg::Instance, servers::amneziawg::RunningServer,
                                              &servers::amneziawg::Instance::Peers> {
 public:
  struct Sources {
    db::Database& Database;
    const store::Settings& Settings;
    servers::amneziawg::Servers& Servers;
    servers::amneziawg::Outbounds& Outbounds;
  };
  struct Hooks {
    // Called when the tunnels have moved to another port than the one that the core's outbounds name.
    std::function<void()> EgressMoved;

    runtime::TellCore TellCore;
  };
  AmneziaWGSync(Sources sources, Hooks hooks)
      : ServerSync("amneziawg", sources.Database, sources.Servers, hooks.TellCore),
        sources_(sources),
        hooks_(std::move(hooks)) {}

  // Starts, changes and stops tunnels as the template says. May wait up to 5 s for host names to be resolved.
  // Logs failures.
  void ApplyOutbounds(const Context& context);

 private:
  Result<std::optional<servers::amneziawg::Instance>> read(const Inbound& inbound) const override {
    return servers::amneziawg::InstanceFromInbound(inbound);
  }

  Result<void> applyOutbounds(const Context& context);

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace runtime
