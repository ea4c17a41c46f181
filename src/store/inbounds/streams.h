// The stream settings of inbounds, for whoever looks at nothing else of them.
#pragma once

#include "db/handle.h"
#include "model/inbounds/inbound.h"

namespace store {

// Returns the enabled inbounds that this panel itself serves, with nothing but their tags and stream
// settings.
Result<std::vector<Inbound>> GetServedStreams(db::Handle& handle);

}  // namespace store
