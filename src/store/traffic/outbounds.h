// How much went through each outbound.
#pragma once

#include "model/traffic/rows.h"
#include "store/writer.h"

namespace store {

Result<std::vector<OutboundTraffics>> GetOutboundsTraffic(db::Handle& handle);

// Every outbound with the tag "-alltags-". An unknown one is no fault.
Result<void> ResetOutboundTraffic(Write& write, const std::string& tag);

}  // namespace store
