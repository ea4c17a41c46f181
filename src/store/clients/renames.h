// Moves a client's rows to a new email.
#pragma once

#include "model/clients/client.h"
#include "store/writer.h"

namespace store {

// Renames the traffic row, the IP addresses, what masters have counted, the resets that nodes have yet to
// make and the directory row from `old` to client.Email, and writes the client's limits into the traffic row.
// Entries are left to the caller.
//
// If the new email has a traffic row already, that row is kept and gets the limits; the old traffic row and
// addresses are then deleted, unless an inbound other than `inboundId` still has the old email. If the new
// email is in the directory already, the directory is left alone.
Result<void> RenameClientRows(Write& write, std::int64_t inboundId, const std::string& old,
                              const Client& client);

}  // namespace store
