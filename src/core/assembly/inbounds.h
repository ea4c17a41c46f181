// Assembles the stored inbounds that the core itself serves, with the clients that may connect.
#pragma once

#include "core/config/document.h"
#include "store/views/core_data.h"

namespace core {

// Keeps the order of `data`. An inbound whose settings or stream settings don't parse is skipped with a
// warning: without its stream settings it would listen without TLS.
std::vector<InboundConfig> BuildInbounds(const store::CoreData& data);

// Removes, with a warning, the inbounds that fail ValidateXDriveInbound.
void DropInboundsRefusedByXDrive(std::vector<InboundConfig>& inbounds);

}  // namespace core
