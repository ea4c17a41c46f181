// Small questions about all inbounds, answered without reading their clients.
#pragma once

#include "db/handle.h"

namespace store {

// Whether this panel itself has an enabled inbound of that protocol.
Result<bool> ServesProtocol(db::Handle& handle, const std::string& protocol);

Result<std::vector<std::string>> GetAllStreamSettings(db::Handle& handle);  // by id

}  // namespace store
