// Keeps the TUIC servers in step with the stored inbounds. Thread-safe.
//
//   TRY(sync.Apply(inbound.Id));  // after each change
//   TRY(sync.ApplyAll());  // every 10 s, for what the changes missed
//
// Both apply what is stored now, one call at a time, so an older state never replaces a newer one.
#pragma once

#include "base/ranked_mutex.h"
#include "db/database.h"
#include "servers/tuic/servers.h"
#include "store/panel/settings.h"

namespace runtime {

class TuicSync {
 public:
  struct Sources {
    db::Database& Database;
    const store::Settings& Settings;
    servers::tuic::Servers& Servers;
  };
  explicit TuicSync(Sources sources) : sources_(sources) {}

  // Starts, changes or stops the server of one inbound.
  Result<void> Apply(std::int64_t inboundId);

  // Does so for all inbounds. Returns the tags of those that have something to serve.
  Result<std::vector<std::string>> ApplyAll();

 private:
  Result<std::vector<servers::tuic::Instance>> read(std::optional<std::int64_t> inboundId) const;

  const Sources sources_;
  RankedMutex<LockRank::ProtocolServers> mutex_;
};

}  // namespace runtime
