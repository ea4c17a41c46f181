// The steps of a change that concerns several inbounds at once. They ask the database as often for many
// inbounds as for one, which matters if it is in another place.
#pragma once

#include <map>
#include <set>

#include "model/inbounds/inbound.h"
#include "store/directory/sync.h"

namespace store {

// Returns those of the inbounds that exist, in any order.
Result<std::vector<Inbound>> GetInbounds(db::Handle& handle, const std::vector<std::int64_t>& ids);

// Locks the inbounds and returns those that still have exactly these settings, by id.
Result<std::set<std::int64_t>> HaveSettings(Write& write,
                                            const std::map<std::int64_t, const std::string*>& settings);

struct InboundDelta {
  std::int64_t InboundId = 0;
  std::string Protocol;
  const SettingsDocument& Settings;
  ClientTables::Delta Clients;
};

// Does what ClientTables::ApplyInboundClientDelta does, for several inbounds. After a failure, `inboundId`
// says which one it concerns.
Result<void> ApplyTogether(Write& write, ClientTables& tables, std::span<const InboundDelta> inbounds,
                           std::int64_t& inboundId);

}  // namespace store
