// Finds a client's inbound and its entry there, starting from the client's traffic row.
#pragma once

#include "model/clients/client.h"
#include "model/traffic/client.h"
#include "store/inbounds/rows.h"

namespace store {

struct ClientInboundLookup {
  std::optional<ClientTraffic> Traffic;  // nullopt if there is no such row; then Inbound is nullopt too
  std::optional<::Inbound> Inbound;
};

// Returns the traffic row and the inbound that it names or, if that is gone, the first inbound that the
// client is attached to. Fails with db::NotFound if there is a row but neither inbound.
Result<ClientInboundLookup> GetClientInboundByTrafficID(db::Handle& handle, std::int64_t trafficId);

// Like GetClientInboundByTrafficID. If that inbound has no entry for the client, prefers another of the
// client's inbounds that has one.
Result<ClientInboundLookup> GetClientInboundByEmail(db::Handle& handle, const std::string& email);

struct ClientLookup {
  ClientTraffic Traffic;
  ::Client Client;
};

// Returns the client's traffic row and its entry. Fails if either is missing.
Result<ClientLookup> GetClientByEmail(db::Handle& handle, const std::string& email);

// Returns the trimmed, non-empty emails of the inbound's entries. Fails with db::NotFound if there is no such
// inbound.
Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId);

}  // namespace store
