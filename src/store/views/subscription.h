// The reads behind a subscription. None of them grows with the number of an inbound's clients, except
// ReadSharedInbound, whose result is meant to be cached.
#pragma once

#include <unordered_map>

#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/hosts.h"
#include "model/inbounds/inbound.h"
#include "store/panel/settings.h"

namespace store {

// A client with the rows that belong to it.
struct Subscriber {
  ClientRecord Record;
  std::vector<ClientInbound> Attachments;  // by inbound id
  std::optional<ClientTraffic> Traffic;
  std::vector<ClientExternalLink> ExternalLinks;  // in their order; disabled and expired ones too
};

// Returns the clients with this subscription id, ordered by id. An empty id has none.
Result<std::vector<Subscriber>> ReadSubscribers(db::Handle& handle, const std::string& subId);

// Sets only Record and Attachments. Fails with db::NotFound if there is no such client.
Result<Subscriber> ReadSubscriber(db::Handle& handle, const std::string& email);

struct SharedInbound {
  Inbound Row;
  std::vector<Host> Hosts;  // by sort order and id
};

// Fails with db::NotFound if there is no such inbound.
Result<SharedInbound> ReadSharedInbound(db::Handle& handle, std::int64_t id);

// Returns the inbound that has `child` as its fallback: by a row of fallbacks, which may name no more than
// the address where the child listens, or, if that is an abstract socket, by a list in its settings. One that
// was deleted is an empty record, which is disabled.
Result<std::optional<Inbound>> FindFallbackParent(db::Handle& handle, const Inbound& child);

Result<std::vector<std::int64_t>> InboundIdsOfUser(db::Handle& handle, std::int64_t userId);

// The inbounds that hosts belong to, or belonged to before they were deleted, by host id.
using HostPlaces = std::unordered_map<std::int64_t, std::int64_t>;

// Skips ids that never existed.
Result<HostPlaces> FindHostPlaces(db::Handle& handle, const std::vector<std::int64_t>& hostIds);

// By node id. Skips nodes without an address.
using NodeAddresses = std::unordered_map<std::int64_t, std::string>;
Result<NodeAddresses> ReadNodeAddresses(db::Handle& handle);

}  // namespace store
