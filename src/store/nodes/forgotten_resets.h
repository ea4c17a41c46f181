// Resets of clients' traffic that are missing in an older copy of this panel's database, to which it has gone
// back. The nodes know them by what the panel had told them since, see store/traffic/masters.h.
#pragma once

#include "model/inbounds/inbound.h"
#include "model/traffic/rows.h"
#include "store/writer.h"

namespace store {

// Makes up for the resets of which `told` knows, for clients who are on the node here, or HasSameClient.
// Whatever the node has counted for them since then is left to the merge of its report, which must follow.
Result<void> MakeUpForResets(Write& write, std::int64_t nodeId, const std::vector<Inbound>& report,
                             const std::vector<ClientGlobalTraffic>& told, bool isOlderCopy);

}  // namespace store
