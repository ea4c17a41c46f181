// What clients of one inbound must not share.
#pragma once

#include "model/inbounds/document.h"
#include "store/writer.h"

namespace store {

// TUIC knows its clients by their UUIDs, MASQUE by names that hold no colon. `changed` are the clients of the
// settings that are about to be stored.
Result<void> ValidateProtocolClients(std::string_view protocol, const SettingsDocument& settings,
                                     const std::vector<Client>& changed);

// A client has one UUID for all inbounds, so a change of one may collide in another: looks at all TUIC
// inbounds of the clients, and at the one that changed.
Result<void> CheckTuicIdentities(db::Handle& handle, std::int64_t inboundId,
                                 const std::vector<std::string>& emails);

}  // namespace store
