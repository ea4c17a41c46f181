// Clients that leave or enter the panel with all that is theirs.
#pragma once

#include "model/clients/payload.h"
#include "store/writer.h"

namespace store {

// All clients by id, each with its inbounds and its counters.
Result<std::vector<ClientCreatePayload>> ExportClients(db::Database& database);

// Gives new clients the counters that they bring along; those without any are passed over. A client without
// inbound gets its traffic row here. The traffic of their groups stays what it was.
Result<void> RestoreTraffic(Write& write, const std::vector<ClientCreatePayload>& clients);

Result<std::vector<ClientRecord>> ClientsWithoutInbound(db::Handle& handle);

}  // namespace store
