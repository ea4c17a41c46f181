// Keeps the TUIC servers in step with the stored inbounds.
#pragma once

#include "runtime/servers/sync.h"
#include "servers/tuic/servers.h"
#include "store/panel/settings.h"

namespace runtime {

class TuicSync final : public ServerSync<servers::tuic::Instance, servers::tuic::RunningServer,
                                         &servers::tuic::Instance::Clients> {
 public:
  TuicSync(db::Database& database, const store::Settings& settings, servers::tuic::Servers& servers,
           TellCore tellCore)
      : ServerSync("tuic", database, servers, std::move(tellCore)), settings_(settings) {}

 private:
  Result<std::optional<servers::tuic::Instance>> read(const Inbound& inbound) const override;
  Result<void> complete(std::vector<servers::tuic::Instance>& instances) const override;

  const store::Settings& settings_;
};

}  // namespace runtime
