// Export and import of clients together with their attachments and traffic.
#pragma once

#include "model/clients/payload.h"
#include "store/writer.h"

namespace store {

// Returns all clients, ordered by id, from one consistent snapshot.
Result<std::vector<ClientCreatePayload>> ExportClients(db::Database& database);

// Writes the imported counters of newly created clients, skipping clients that have none. Creates the traffic
// row of a client without inbounds. The totals of groups don't change.
Result<void> RestoreTraffic(Write& write, const std::vector<ClientCreatePayload>& clients);

Result<std::vector<ClientRecord>> ClientsWithoutInbound(db::Handle& handle);

}  // namespace store
