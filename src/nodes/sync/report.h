// What a node has reported, parsed and checked, beside what this panel stores of the same inbounds.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "db/handle.h"
#include "model/inbounds/document.h"
#include "model/node_notes.h"
#include "runtime/node/snapshot.h"
#include "store/directory/tombstones.h"
#include "store/nodes/reports.h"

namespace nodes {

// One inbound of a node, there and here.
struct InboundRow {
  // Returns the client's entry in Settings, or null.
  const json::object* FindEntry(std::string_view email) const {
    return Settings ? Settings->FindClient(email) : nullptr;
  }

  const Inbound* There = nullptr;  // in the report

  // Its settings as the node has them, without the clients that were deleted here a moment ago and without
  // repeated emails. The plan edits them into what is to be stored. nullopt if nothing but the counters can
  // be used, for the reason in Problem.
  std::optional<SettingsDocument> Settings;
  std::string Problem;

  // If its settings list no clients at all: those that the node has attached to it all the same. It must have
  // lost the list, as whoever removes a client also detaches it.
  std::vector<std::string> Unlisted;

  std::int64_t Id = 0;  // that it has here, or had before it was deleted; 0 if it was never here
  const Inbound* Here = nullptr;  // null if it isn't stored
  const SeenInbound* Seen = nullptr;  // as the node had it when last seen; null if that isn't known
  bool IsOpen = false;  // it is stored here, and may be taken over
  bool IsBehind = false;  // it is known to lack changes of this panel

  // Clients whom the node has ended or renewed by itself, while this panel hasn't.
  std::unordered_set<std::string> OwnDoings;
};

struct ReportedClient {
  // Returns the client's entry on the first of its inbounds that lists this email, or null.
  const json::object* FindEntry(std::string_view email) const;

  // With the largest counters that the node reports for it on any inbound. The email is the one that the
  // client has here, or "" if it was deleted here.
  ClientTraffic Row;
  std::string EmailThere;
  std::vector<const InboundRow*> Inbounds;  // those that list the client
  const store::NodeClient* Known = nullptr;  // as the node had the client when last seen
};

// Whether the node has attached the client to the inbound beside which it reports this row. Those who have
// left all inbounds are told of beside any.
inline bool IsAttached(const ClientTraffic& reported) {
  return !reported.UUID.empty() || !reported.SubId.empty();
}

struct NodeReport {
  std::vector<InboundRow> Inbounds;
  std::vector<ReportedClient> Clients;
};

// Fails if the report can't be trusted at all. `handle` says which texts the database accepts. The snapshot
// must outlive what is returned. What is stored here is left to FindPairs and FindPeople.
Result<NodeReport> ReadReport(const db::Handle& handle, store::ClientTombstones& tombstones,
                              const runtime::TrafficSnapshot& snapshot);

}  // namespace nodes
