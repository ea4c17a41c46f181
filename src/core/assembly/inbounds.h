// Assembles the stored inbounds that the core itself serves, with the clients that may connect.
#pragma once

#include "core/config/document.h"
#include "store/views/core_data.h"

namespace core {

// Keeps the order of `data`. An inbound whose settings or stream settings don't parse is skipped with a
// warning: without its stream settings it would listen without TLS.
std::vector<InboundConfig> BuildInbounds(const store::CoreData& data);

// Removes the panel's own fields and the masks that would stop or crash the core, and upgrades legacy forms.
// `tag` is for the warnings.
void CleanInboundStream(json::object& stream, const std::string& tag);

// Removes, with a warning, the inbounds that fail ValidateXDriveInbound.
void DropInboundsRefusedByXDrive(std::vector<InboundConfig>& inbounds);

}  // namespace core
