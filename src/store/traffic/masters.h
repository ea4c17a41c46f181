// The counters that masters report for the clients they share with this panel. They never change this panel's
// own counters, but are shown in their place where they are larger, and count against the quota.
#pragma once

#include <span>

#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "store/writer.h"

namespace store {

inline constexpr UnixMs GlobalTrafficLifetime = 24 * 3'600'000;  // older reports are ignored

// Stores a master's report. Reads only Email, Up and Down, and skips clients that have no traffic row here.
Result<void> AcceptGlobalTraffic(Write& write, const std::string& masterGuid,
                                 const std::vector<ClientTraffic>& traffics);

// Raises Up and Down of rows in memory to the largest values that masters reported. A failure is logged and
// leaves the rows unchanged.
void OverlayGlobalTraffic(db::Handle& handle, std::span<ClientTraffic* const> rows, UnixMs now);
void OverlayGlobalTraffic(db::Handle& handle, std::vector<ClientTraffic>& rows, UnixMs now);

// Overlays the ClientStats of each inbound.
void OverlayGlobalTraffic(db::Handle& handle, std::vector<Inbound>& inbounds, UnixMs now);

// Returns the traffic rows that this panel, as master, pushes to a node: those of the node's clients.
Result<std::vector<ClientTraffic>> GetNodeClientTraffics(db::Handle& handle, std::int64_t nodeId, UnixMs now);

// Deletes what all masters reported for these clients.
Result<void> ClearGlobalTraffic(Write& write, const std::vector<std::string>& emails);

}  // namespace store
