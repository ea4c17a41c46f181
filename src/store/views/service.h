// What the database tells of whether clients are served; see model/clients/service.h. Nothing here grows with
// the clients of an inbound.
#pragma once

#include <map>
#include <unordered_map>

#include "db/handle.h"
#include "model/clients/service.h"
#include "store/views/text_search.h"

namespace store {

struct StoredService {
  ServiceFacts Facts;  // without what only the running panel knows
  std::string SubID;
};

// Returns the facts by email. Omits clients that are not in the directory.
Result<std::unordered_map<std::string, StoredService>> ReadServiceFacts(
    db::Handle& handle, const std::vector<std::string>& emails, UnixMs now);

// A condition on the row `c` of clients: his subscription has links of servers elsewhere.
Sql HasOtherServers(UnixMs now);

// Returns the ids of the inbounds that a node serves, or this panel if `nodeId` is 0.
Result<std::vector<std::int64_t>> InboundsOn(db::Handle& handle, std::int64_t nodeId);

// Returns by tag the ids of those that have one of the tags.
Result<std::map<std::string, std::int64_t>> InboundsOn(db::Handle& handle, std::int64_t nodeId,
                                                       const std::vector<std::string>& tags);

// Like InboundsOn, without those whose clients need no core: they are served by the host's kernel, or by an
// MTProto server that connects by itself.
Result<std::vector<std::int64_t>> InboundsThroughCore(db::Handle& handle, std::int64_t nodeId);

}  // namespace store
