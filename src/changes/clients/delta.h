#pragma once

#include "changes/clients/inbound_clients.h"

namespace changes {

// Returns what the directory must follow.
store::ClientTables::Delta DeltaOf(const std::vector<ClientSwap>& clients);

}  // namespace changes
