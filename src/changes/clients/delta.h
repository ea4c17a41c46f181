#pragma once

#include "changes/clients/inbound_clients.h"

namespace changes {

// Returns which entries an edit has changed and removed, for the directory to follow.
store::ClientTables::Delta DeltaOf(const std::vector<ClientSwap>& clients);

}  // namespace changes
