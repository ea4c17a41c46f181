// The rows of inbounds. Lists for readers are in store/views/inbound_lists.h, changes of their clients go
// through store/directory/commit.h.
#pragma once

#include <unordered_map>

#include "db/handle.h"
#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Both fail with db::NotFound. After the second nobody else changes the row until the write ends.
Result<Inbound> GetInbound(db::Handle& handle, std::int64_t id);
Result<Inbound> GetInboundForUpdate(Write& write, std::int64_t id);

// Returns the id of the new row. The inbound's clients get no rows here.
Result<std::int64_t> InsertInbound(Write& write, const Inbound& inbound);

// Overwrites every column of the row with the inbound's id.
Result<void> SaveInbound(Write& write, const Inbound& inbound);

// An inbound that isn't there is no failure of these.
Result<void> SetInboundSettings(Write& write, std::int64_t id, const std::string& settings);
Result<void> SetInboundEnable(Write& write, std::int64_t id, bool enable);
Result<void> SetInboundSubSortIndex(Write& write, std::int64_t id, std::int64_t index);
Result<void> ResetInboundTraffic(Write& write, std::int64_t id);
Result<void> ResetTrafficOfAllInbounds(Write& write);  // this one also notes when

Result<void> DetachInbound(Write& write, std::int64_t inboundId);  // from all its clients

// With its hosts and its places in balancers. Its clients and their traffic stay, and so do fallbacks. On
// SQLite the inbound after the last is number 1 again.
Result<void> DeleteInbound(Write& write, std::int64_t id);

// Small questions about all inbounds, answered without reading their clients.
// Whether this panel itself has an enabled inbound of that protocol.
Result<bool> ServesProtocol(db::Handle& handle, const std::string& protocol);

Result<std::vector<std::string>> GetAllStreamSettings(db::Handle& handle);  // by id

// What inbounds speak and who serves them, without their settings, which may be large.
struct InboundPlace {
  std::string Protocol;
  std::optional<std::int64_t> NodeID;  // absent: this panel
};
using InboundPlaces = std::unordered_map<std::int64_t, InboundPlace>;  // by the inbound's id

// An inbound that doesn't exist is left out.
Result<InboundPlaces> FindInboundPlaces(db::Handle& handle, const std::vector<std::int64_t>& inboundIds);

}  // namespace store
