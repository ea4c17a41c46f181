// What the directory must follow after an edit of an inbound's clients.
#pragma once

#include "changes/clients/inbound_clients.h"

namespace changes {

// Returns which entries the edit has changed and removed.
store::ClientTables::Delta DeltaOf(const std::vector<ClientSwap>& clients);

}  // namespace changes
