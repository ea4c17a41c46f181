// Export and import of all clients, with their traffic. The operations that change anything notify the pages
// themselves. Thread-safe.
#pragma once

#include "changes/clients/bulk.h"

namespace changes {

class ClientTransfer {
 public:
  ClientTransfer(db::Database& database, store::Writer& writer, BulkClients& bulk, ClientLocks& locks,
                 store::ClientTombstones& tombstones, Hooks hooks);

  Result<std::vector<ClientCreatePayload>> ExportAll();

  // Existing clients stay as they are, and are reported as skipped. Takes several writes, so it may fail with
  // PartlyDone.
  Result<BulkCreateResult> ImportClients(const std::vector<ClientCreatePayload>& payloads);

  // Returns what ImportClients would find: how many clients are new, and those that exist. Changes nothing,
  // and doesn't validate the new ones.
  Result<BulkCreateResult> PreviewImport(std::vector<ClientCreatePayload> payloads);

  // Deletes the clients that have no inbound, with their traffic. Returns how many there were.
  Result<std::int64_t> DeleteOrphans();

 private:
  db::Database& database_;
  store::Writer& writer_;
  BulkClients& bulk_;
  ClientLocks& locks_;
  store::ClientTombstones& tombstones_;
  const Hooks hooks_;
};

}  // namespace changes
