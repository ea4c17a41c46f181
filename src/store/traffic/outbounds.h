// The traffic counters of outbounds.
#pragma once

#include "model/traffic/rows.h"
#include "store/writer.h"

namespace store {

Result<std::vector<OutboundTraffics>> GetOutboundsTraffic(db::Handle& handle);

// Zeroes the outbound's counters, or those of all outbounds if `tag` is "-alltags-". An unknown tag is not an
// error.
Result<void> ResetOutboundTraffic(Write& write, const std::string& tag);

}  // namespace store
