// Keeps the AmneziaWG servers in step with the stored inbounds, and the tunnels behind the core's AmneziaWG
// outbounds with the stored template. Thread-safe.
//
//   TRY(sync.Apply(inbound.Id));  // after each change
//   sync.ApplyAll();  // every 10 s, for what the changes missed
//
// All calls apply what is stored now, one at a time, so an older state never replaces a newer one.
#pragma once

#include "base/ranked_mutex.h"
#include "db/database.h"
#include "servers/amneziawg/outbounds.h"
#include "servers/amneziawg/servers.h"
#include "store/panel/settings.h"

namespace runtime {

class AmneziaWGSync {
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
  AmneziaWGSync(Sources sources, Hooks hooks) : sources_(sources), hooks_(std::move(hooks)) {}

  // Starts, changes or stops the server of one inbound.
  Result<void> Apply(std::int64_t inboundId);

  // Does so for all inbounds, and then for all outbounds. Logs failures.
  void ApplyAll();

 private:
  Result<std::vector<servers::amneziawg::Instance>> read(std::optional<std::int64_t> inboundId) const;
  Result<void> applyInbounds();
  Result<void> applyOutbounds();

  const Sources sources_;
  const Hooks hooks_;
  RankedMutex<LockRank::ProtocolServers> mutex_;
};

}  // namespace runtime
