// A client under a new email: its rows move with it.
#pragma once

#include "model/clients/client.h"
#include "store/writer.h"

namespace store {

// Writes the client's limits and email into the traffic row of its old email, and renames its addresses and
// its row of the directory. Where the new email has a traffic row, that one stays and takes the limits.
// For a client of this inbound; others that have the old email still keep its rows.
Result<void> RenameClientRows(Write& write, std::int64_t inboundId, const std::string& old,
                              const Client& client);

}  // namespace store
