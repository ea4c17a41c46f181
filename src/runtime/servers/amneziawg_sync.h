// Keeps the AmneziaWG servers in step with the stored inbounds, and the tunnels behind the core's AmneziaWG
// outbounds with the stored template.
#pragma once

#include "runtime/servers/sync.h"
#include "servers/amneziawg/outbounds.h"
#include "servers/amneziawg/servers.h"
#include "store/panel/settings.h"

namespace runtime {

class AmneziaWGSync final
    : public ServerSync<servers::amneziawg::Instance, servers::amneziawg::RunningServer> {
 public:
  struct Sources {
    db::Database& Database;
    const store::Settings& Settings;
    servers::amneziawg::Servers& Servers;
    servers::amneziawg::Outbounds& Outbounds;
  };
  struct Hooks {
    // The core's outbounds lead to a port at which the tunnels can't be reached any more.
    std::function<void()> EgressMoved;
  };
  AmneziaWGSync(Sources sources, Hooks hooks)
      : ServerSync(sources.Servers), sources_(sources), hooks_(std::move(hooks)) {}

  // Starts, changes and stops tunnels as the template says. May wait up to 5 s for host names to be resolved.
  // Logs failures.
  void ApplyOutbounds(const Context& context);

 private:
  // An inbound as it was read last, so that nothing is parsed again every 10 s.
  struct Known {
    std::string Source;  // a hash of all that it was read from
    std::optional<servers::amneziawg::Instance> Instance;
    std::vector<std::string> Disabled;  // emails of the peers that were not served last
    std::int64_t Revision = 0;  // of the instance without them
  };

  Result<std::vector<servers::amneziawg::Instance>> read(
      std::optional<std::int64_t> inboundId) const override;

  Known& know(const Inbound& inbound) const;
  servers::amneziawg::Instance withoutDisabled(Known& known,
                                               const std::unordered_set<std::string>& disabled) const;
  Result<void> applyOutbounds(const Context& context);

  const Sources sources_;
  const Hooks hooks_;

  // Both are used only by read, whose calls don't overlap.
  mutable std::map<std::int64_t, Known> known_;  // by inbound id
  mutable std::int64_t revision_ = 0;
};

}  // namespace runtime
