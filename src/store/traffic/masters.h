// The counters that masters report for the clients they share with this panel. They never change this panel's
// own counters, but are shown in their place where they are larger, and count against the quota.
#pragma once

#include <span>

#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "model/traffic/moved.h"
#include "model/traffic/rows.h"
#include "store/writer.h"

namespace store {

inline constexpr UnixMs GlobalTrafficLifetime = 24 * 3'600'000;  // older reports are ignored

// Stores a master's report, as GetNodeClientTraffics makes it. Skips clients that have no traffic row here.
// `markedAt` is when the master's latest mark was made.
Result<void> AcceptGlobalTraffic(Write& write, const std::string& masterGuid, UnixMs markedAt,
                                 const std::vector<ClientGlobalTraffic>& traffics);

// Returns what the master has reported of the clients who were reset, or came here, after it had made a mark
// at `since`, and zero for whom it has reported nothing since his reset. It asks for that when it has gone
// back to a copy of its database that is as old.
Result<std::vector<ClientGlobalTraffic>> GlobalTrafficSince(db::Handle& handle, const std::string& masterGuid,
                                                            UnixMs since);

// Raises Up and Down of rows in memory to the largest values that masters reported. A failure is logged and
// leaves the rows unchanged.
void OverlayGlobalTraffic(db::Handle& handle, std::span<ClientTraffic* const> rows, UnixMs now);
void OverlayGlobalTraffic(db::Handle& handle, std::vector<ClientTraffic>& rows, UnixMs now);

// Overlays the ClientStats of each inbound.
void OverlayGlobalTraffic(db::Handle& handle, std::vector<Inbound>& inbounds, UnixMs now);

// Returns what this panel, as master, pushes to a node: what the node's clients have used on all panels.
Result<std::vector<ClientGlobalTraffic>> GetNodeClientTraffics(db::Handle& handle, std::int64_t nodeId,
                                                               UnixMs now);

// Returns the part of the clients' traffic, by email, that isn't in the counters of their nodes as last
// charged: what they have used on this panel itself, and on nodes that have them no more. It is less than 0
// if nodes have counted more than was charged for them.
Result<std::unordered_map<std::string, MovedBytes>> TrafficBesideNodes(
    db::Handle& handle, const std::vector<std::string>& emails);

// Deletes what all masters reported for these clients.
Result<void> ClearGlobalTraffic(Write& write, const std::vector<std::string>& emails);

}  // namespace store
