// Finds a client's inbound, and the entries of an inbound.
#pragma once

#include "model/traffic/client.h"
#include "store/inbounds/rows.h"

namespace store {

struct ClientInboundLookup {
  std::optional<ClientTraffic> Traffic;  // nullopt if there is no such row; then Inbound is nullopt too
  std::optional<::Inbound> Inbound;  // the first one that the client is attached to
};
Result<ClientInboundLookup> GetClientInboundByTrafficID(db::Handle& handle, std::int64_t trafficId);
Result<ClientInboundLookup> GetClientInboundByEmail(db::Handle& handle, const std::string& email);

// Returns the trimmed, non-empty emails of the inbound's entries. Fails with db::NotFound if there is no such
// inbound.
Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId);

}  // namespace store
