// Keeps the MTProto proxies in step with the stored inbounds.
#pragma once

#include "runtime/servers/parsed_inbounds.h"
#include "runtime/servers/sync.h"
#include "servers/mtproto/servers.h"

namespace runtime {

class MtprotoSync final : public ServerSync<servers::mtproto::Instance, servers::mtproto::Child> {
 public:
  MtprotoSync(db::Database& database, servers::mtproto::Servers& servers)
      : ServerSync(servers), database_(database), servers_(servers) {}

  // Lets these clients use their quota anew, also those that were out of it until now. Logs its failures.
  void ResetQuotas(const std::vector<std::string>& emails);

  void ResetAllQuotas();

 private:
  Result<std::vector<servers::mtproto::Instance>> read(std::optional<std::int64_t> inboundId) const override;

  bool mayReset();

  db::Database& database_;
  servers::mtproto::Servers& servers_;
  mutable ParsedInbounds<servers::mtproto::Instance> known_;  // only for read, whose calls don't overlap
};

}  // namespace runtime
