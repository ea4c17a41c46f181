// Export and import of clients, with their traffic. The operations that change anything notify the pages
// themselves. Thread-safe.
#pragma once

#include <set>

#include "changes/clients/bulk.h"
#include "store/panel/settings.h"

namespace changes {

struct ImportResult {
  std::int64_t Created = 0;
  std::vector<SkippedClient> Skipped;
  std::vector<std::string> WithoutInbound;  // emails of created clients who had inbounds elsewhere, sorted

  static std::span<const Field> Fields();
};

class ClientTransfer {
 public:
  ClientTransfer(db::Database& database, store::Writer& writer, store::Settings& settings, BulkClients& bulk,
                 ClientLocks& locks, store::ClientTombstones& tombstones, Hooks hooks, Clock clock);

  Result<std::vector<ExportedClient>> ExportAll();

  // Puts each client on the inbounds that correspond to those he had: on the panel that has exported him
  // those with the same id, elsewhere those with the same tag and protocol, or else the same port and
  // protocol. If there are none, he comes to `others`. Existing clients stay as they are, and are reported as
  // skipped. Takes several writes, so it may fail with PartlyDone.
  Result<ImportResult> ImportClients(const std::vector<ExportedClient>& clients,
                                     const InboundIds& others = {});

  // Returns what ImportClients would return, and changes nothing.
  Result<ImportResult> PreviewImport(const std::vector<ExportedClient>& clients,
                                     const InboundIds& others = {});

  // Deletes the clients that have no inbound, with their traffic. Returns how many there were.
  Result<std::int64_t> DeleteOrphans();

 private:
  struct Plan {
    std::vector<ClientCreatePayload> Clients;  // that can be created, with their inbounds here
    std::vector<SkippedClient> Skipped;
    std::set<std::string> Homeless;  // emails of Clients none of whose inbounds is here
  };
  Result<Plan> plan(const std::vector<ExportedClient>& clients, const InboundIds& others);

  db::Database& database_;
  store::Writer& writer_;
  store::Settings& settings_;
  BulkClients& bulk_;
  ClientLocks& locks_;
  store::ClientTombstones& tombstones_;
  const Hooks hooks_;
  const Clock clock_;
};

}  // namespace changes
