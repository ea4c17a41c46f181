// Finds the inbound of a client, and the client as that inbound's settings have it. Where the inbound of its
// traffic row is gone or no longer has the client, another one that it is attached to is taken.
#pragma once

#include "model/clients/client.h"
#include "model/traffic/client.h"
#include "store/inbounds/rows.h"

namespace store {

struct ClientInboundLookup {
  std::optional<ClientTraffic> Traffic;  // absent: there is no such row, and no inbound either
  std::optional<::Inbound> Inbound;
};
Result<ClientInboundLookup> GetClientInboundByTrafficID(db::Handle& handle, std::int64_t trafficId);
Result<ClientInboundLookup> GetClientInboundByEmail(db::Handle& handle, const std::string& email);

struct ClientLookup {
  ClientTraffic Traffic;
  ::Client Client;
};
Result<ClientLookup> GetClientByEmail(db::Handle& handle, const std::string& email);

Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId);

}  // namespace store
