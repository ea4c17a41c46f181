// The whole directory as a list that this or another panel reads back, with the traffic of the clients.
#pragma once

#include "changes/clients/bulk.h"

namespace changes {

class ClientTransfer {
 public:
  ClientTransfer(db::Database& database, store::Writer& writer, BulkClients& bulk,
                 store::ClientTombstones& tombstones, Hooks hooks);

  Result<std::vector<ClientCreatePayload>> ExportAll();

  // Clients that exist are reported or join the inbounds that are named; they keep their counters.
  Result<BulkCreateResult> ImportClients(const std::vector<ClientCreatePayload>& payloads);

  // Clients without any inbound.
  Result<std::int64_t> DeleteOrphans();

 private:
  db::Database& database_;
  store::Writer& writer_;
  BulkClients& bulk_;
  store::ClientTombstones& tombstones_;
  const Hooks hooks_;
};

}  // namespace changes
