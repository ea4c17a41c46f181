// Lists the entries of an inbound.
#pragma once

#include "db/database.h"

namespace store {

// Returns the trimmed, non-empty emails of the inbound's entries. Fails with db::NotFound if there is no such
// inbound.
Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId);

}  // namespace store
