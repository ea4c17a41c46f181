// What masters say about the traffic of clients that they share with this panel. It never changes the panel's
// own counters, but shows where it is larger, and counts against the quota.
#pragma once

#include <span>

#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "store/writer.h"

namespace store {

inline constexpr UnixMs GlobalTrafficLifetime = 24 * 3'600'000;  // older rows count no more

// What a master pushed, of which only email, up and down are read. Clients that are unknown here are left
// out.
Result<void> AcceptGlobalTraffic(Write& write, const std::string& masterGuid,
                                 const std::vector<ClientTraffic>& traffics);

// Raises the counters of rows that were read. Failures are logged and leave them as they are.
void OverlayGlobalTraffic(db::Handle& handle, std::span<ClientTraffic* const> rows, UnixMs now);
void OverlayGlobalTraffic(db::Handle& handle, std::vector<ClientTraffic>& rows, UnixMs now);
void OverlayGlobalTraffic(db::Handle& handle, std::vector<Inbound>& inbounds, UnixMs now);

// What a master pushes to a node: the rows of the clients there.
Result<std::vector<ClientTraffic>> GetNodeClientTraffics(db::Handle& handle, std::int64_t nodeId, UnixMs now);

Result<void> ClearGlobalTraffic(Write& write, const std::vector<std::string>& emails);

}  // namespace store
