// The names that the core's routing rules may use of the stored inbounds.
#pragma once

#include "db/handle.h"

namespace store {

Result<std::vector<std::string>> GetInboundTags(db::Handle& handle);  // of all panels

// Under which clients of VLESS inbounds lend their own connection to the core, sorted.
Result<std::vector<std::string>> GetClientReverseTags(db::Handle& handle);

}  // namespace store
