// Keeps the MTProto proxies in step with the stored inbounds.
#pragma once

#include "runtime/servers/sync.h"
#include "servers/mtproto/servers.h"

namespace runtime {

class MtprotoSync final : public ServerSync<servers::mtproto::Instance, servers::mtproto::Child,
                                            &servers::mtproto::Instance::Secrets> {
 public:
  MtprotoSync(db::Database& database, servers::mtproto::Servers& servers)
      : ServerSync("mtproto", database, servers), servers_(servers) {}

  // Lets these clients use their quota anew, also those that were out of it until now. Logs its failures.
  void ResetQuotas(const std::vector<std::string>& emails);

  void ResetAllQuotas();

 private:
  Result<std::optional<servers::mtproto::Instance>> read(const Inbound& inbound) const override;

  bool mayReset();

  servers::mtproto::Servers& servers_;
};

}  // namespace runtime
