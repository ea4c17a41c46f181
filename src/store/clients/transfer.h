// Export and import of clients together with their attachments and traffic.
#pragma once

#include "model/clients/payload.h"
#include "store/writer.h"

namespace store {

// Returns all clients, ordered by id, from one consistent snapshot. Their Panel is empty. A client whom his
// limits have switched off is enabled: they will do it again wherever he goes.
Result<std::vector<ExportedClient>> ExportClients(db::Database& database);

// Returns all inbounds, ordered by id.
Result<std::vector<ExportedInbound>> DescribeInbounds(db::Handle& handle);

// Writes what new clients have used elsewhere, skipping those who bring nothing. Call it before they join an
// inbound or in the same write, so that nobody is served or reported without it. The totals of groups don't
// change.
Result<void> RestoreTraffic(Write& write, const std::vector<ClientCreatePayload>& clients);

Result<std::vector<ClientRecord>> ClientsWithoutInbound(db::Handle& handle);

}  // namespace store
