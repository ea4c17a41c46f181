// Keeps the TUIC servers in step with the stored inbounds.
#pragma once

#include "runtime/servers/parsed_inbounds.h"
#include "runtime/servers/sync.h"
#include "servers/tuic/servers.h"
#include "store/panel/settings.h"

namespace runtime {

class TuicSync final : public ServerSync<servers::tuic::Instance, servers::tuic::RunningServer> {
 public:
  TuicSync(db::Database& database, const store::Settings& settings, servers::tuic::Servers& servers)
      : ServerSync(servers), database_(database), settings_(settings) {}

 private:
  Result<std::vector<servers::tuic::Instance>> read(std::optional<std::int64_t> inboundId) const override;

  db::Database& database_;
  const store::Settings& settings_;
  mutable ParsedInbounds<servers::tuic::Instance> known_;  // only for read, whose calls don't overlap
};

}  // namespace runtime
