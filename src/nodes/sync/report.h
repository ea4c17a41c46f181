// What a node has reported, parsed and checked before it is compared with what this panel stores.
#pragma once

#include "db/handle.h"
#include "model/inbounds/document.h"
#include "runtime/node/snapshot.h"
#include "store/directory/tombstones.h"

namespace nodes {

struct ReportedInbound {
  ::Inbound Inbound;  // as the node has it

  // Its settings, without the clients that were deleted here a moment ago and without repeated emails.
  // nullopt if nothing but the counters can be used, for the reason in Problem.
  std::optional<SettingsDocument> Settings;
  std::string Problem;

  // If its settings list no clients at all: those that the node has attached to it all the same. It must have
  // lost the list, as whoever removes a client also detaches it.
  std::vector<std::string> Unlisted;
};

struct ReportedClient {
  ClientTraffic Row;  // with the largest counters that the node reports for it on any inbound
  std::vector<std::size_t> Inbounds;  // indexes of those that list the client
};

struct NodeReport {
  std::vector<ReportedInbound> Inbounds;
  std::vector<ReportedClient> Clients;
  runtime::TrafficSnapshot Rest;  // without the inbounds
};

// Fails if the report can't be trusted at all. `handle` says which texts the database accepts.
Result<NodeReport> ReadReport(const db::Handle& handle, store::ClientTombstones& tombstones,
                              runtime::TrafficSnapshot snapshot);

// Reads the settings once more, as a plan has changed them.
void RestoreSettings(const db::Handle& handle, store::ClientTombstones& tombstones, NodeReport& report);

}  // namespace nodes
