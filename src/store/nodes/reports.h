// What a node reports about its clients, as this panel books it.
//
// A node reports its own counters, which only grow until it resets them. What they have grown by since its
// last report is charged. So the reported counters are stored in the same write that charges them: its
// baselines.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "model/traffic/rows.h"
#include "store/writer.h"

namespace store {

// Returns the counters that the node reported last, by email.
Result<std::unordered_map<std::string, NodeClientTraffic>> NodeBaselines(db::Handle& handle,
                                                                         std::int64_t nodeId);

Result<void> SaveNodeBaselines(Write& write, const std::vector<NodeClientTraffic>& baselines);

// Forgets the counters of clients that the node reports no more, and deletes the traffic rows of those that
// aren't in the directory either.
Result<void> ForgetNodeClients(Write& write, std::int64_t nodeId, const std::vector<std::string>& emails);

// Adds Up and Down to the counters of these clients, and raises their LastOnline. Reads nothing else.
Result<void> AddReportedTraffic(Write& write, const std::vector<ClientTraffic>& grown);

// Takes over the quota, the renewal rule and, unless the stored one is an absolute time, the expiry. Disables
// the clients that are disabled in `rows`, for the reason told there, and enables none.
Result<void> TakeReportedLimits(Write& write, const std::vector<ClientTraffic>& rows);

// Overwrites the rows of clients that a node has renewed, and deletes what masters reported for them. The
// totals of their groups keep the earlier traffic, and grow by the new counters.
Result<void> TakeReportedRenewals(Write& write, const std::vector<ClientTraffic>& rows);

// Inserts rows for clients that have none. Others stay as they are.
Result<void> InsertReportedClients(Write& write, const std::vector<ClientTraffic>& rows);

// Overwrites what a node may change of an inbound, its counters included, but not its settings.
Result<void> SaveReportedInbound(Write& write, const Inbound& inbound);

// Inserts an inbound that this panel takes over from the node. It gets its own tag or, if that is taken, the
// same with the node's prefix. Returns nullopt if both are taken.
Result<std::optional<Inbound>> InsertReportedInbound(Write& write, std::int64_t nodeId, Inbound inbound);

// Returns the GUIDs of the panels whose inbounds this panel has from its other nodes.
Result<std::unordered_set<std::string>> OriginsOfOtherNodes(db::Handle& handle, std::int64_t nodeId);

// Which clients are on the inbounds of a node, and which of them are elsewhere too.
struct NodeAttachments {
  std::unordered_map<std::int64_t, std::unordered_set<std::string>> Here;  // by inbound id

  // A client that is attached to inbounds of other panels.
  struct Other {
    std::string UUID;
    std::string SubId;
    bool IsHere = false;  // one of these inbounds is this panel's own
  };
  std::unordered_map<std::string, Other> Elsewhere;  // by email
};

// Returns all attachments to the node's inbounds, and those of the clients in `emails` to others.
Result<NodeAttachments> AttachmentsAround(db::Handle& handle, std::int64_t nodeId,
                                          const std::vector<std::string>& emails);

}  // namespace store
