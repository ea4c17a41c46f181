// The inbounds that this panel itself serves.
#pragma once

#include "db/handle.h"
#include "model/inbounds/inbound.h"

namespace store {

// Returns the enabled inbounds that are on no node, by id.
Result<std::vector<Inbound>> GetServedInbounds(db::Handle& handle);

// Returns the enabled inbounds of the protocol that are on no node, by id. With `id`, at most that one.
Result<std::vector<Inbound>> GetServedInbounds(db::Handle& handle, const std::string& protocol,
                                               std::optional<std::int64_t> id = {});

// Returns the enabled inbounds that this panel itself serves, with nothing but their tags and stream
// settings.
Result<std::vector<Inbound>> GetServedStreams(db::Handle& handle);

}  // namespace store
