// The rows of inbounds. Lists for readers are in store/views/inbound_lists.h, changes of their clients go
// through store/directory/commit.h.
#pragma once

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Both fail with db::NotFound. After the second nobody else changes the row until the write ends.
Result<Inbound> GetInbound(db::Handle& handle, std::int64_t id);
Result<Inbound> GetInboundForUpdate(Write& write, std::int64_t id);

// An inbound that isn't there is no failure of these.
Result<void> SetInboundSettings(Write& write, std::int64_t id, const std::string& settings);
Result<void> SetInboundEnable(Write& write, std::int64_t id, bool enable);
Result<void> SetInboundSubSortIndex(Write& write, std::int64_t id, std::int64_t index);
Result<void> ResetInboundTraffic(Write& write, std::int64_t id);
Result<void> ResetTrafficOfAllInbounds(Write& write);  // this one also notes when

// With its hosts and its places in balancers. Its clients and their traffic stay, and so do fallbacks. On
// SQLite the inbound after the last is number 1 again.
Result<void> DeleteInbound(Write& write, std::int64_t id);

}  // namespace store
