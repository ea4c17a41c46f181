// The rows of inbounds. Lists for display are in store/views/inbound_lists.h; whoever changes entries keeps
// the directory in step with them (store/directory/sync.h).
//
// Updating or deleting an inbound that doesn't exist is not an error.
#pragma once

#include <unordered_map>

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Fails with db::NotFound if there is no such inbound.
Result<Inbound> GetInbound(db::Handle& handle, std::int64_t id);

// Like GetInbound, but locks the row until the write ends.
Result<Inbound> GetInboundForUpdate(Write& write, std::int64_t id);

Result<std::vector<std::int64_t>> AllInboundIds(db::Handle& handle);

// An inbound's protocol and the panel that serves it.
struct InboundPlace {
  std::string Protocol;
  std::optional<std::int64_t> NodeID;  // nullopt: this panel
};
using InboundPlaces = std::unordered_map<std::int64_t, InboundPlace>;  // by inbound id

// Skips ids that don't exist. Cheaper than GetInbound, because it doesn't read the settings.
Result<InboundPlaces> FindInboundPlaces(db::Handle& handle, const std::vector<std::int64_t>& inboundIds);

// Whether this panel itself serves an enabled inbound of the protocol.
Result<bool> ServesProtocol(db::Handle& handle, const std::string& protocol);

// Returns the stream settings of all inbounds as JSON, ordered by inbound id.
Result<std::vector<std::string>> GetAllStreamSettings(db::Handle& handle);

// Returns this panel's own inbounds with nothing but their tags and what tells their certificates.
Result<std::vector<Inbound>> GetOwnCertificates(db::Handle& handle);

// Returns the enabled inbounds that show certificates, also those of nodes, with nothing but their tags and
// these.
Result<std::vector<Inbound>> GetShownCertificates(db::Handle& handle);

Result<void> SaveCertificates(Write& write, const Inbound& inbound);

// Returns the id of the new row. The inbound's clients get no rows here.
Result<std::int64_t> InsertInbound(Write& write, const Inbound& inbound);

// Overwrites every column of the row with the inbound's id.
Result<void> SaveInbound(Write& write, const Inbound& inbound);

Result<void> SetInboundSettings(Write& write, std::int64_t id, const std::string& settings);
Result<void> SetInboundEnable(Write& write, std::int64_t id, bool enable);
Result<void> SetInboundSubSortIndex(Write& write, std::int64_t id, std::int64_t index);

// Zeroes the inbound's own counters, not those of its clients.
Result<void> ResetInboundTraffic(Write& write, std::int64_t id);

// Zeroes the counters of every inbound that belongs to a user, and records the time of the reset.
Result<void> ResetTrafficOfAllInbounds(Write& write);

// Deletes all attachments of the inbound. The clients stay in the directory.
Result<void> DetachInbound(Write& write, std::int64_t inboundId);

// Deletes the inbound with its attachments and hosts, and removes it from the subscription balancers. Its
// clients, their traffic rows and its fallbacks stay. No later inbound gets its id: a master would take that
// one for this, renamed.
Result<void> DeleteInbound(Write& write, std::int64_t id);

}  // namespace store
