// The stored inbounds that the core itself serves, with the clients that may connect.
#pragma once

#include "core/config/document.h"
#include "store/views/core_data.h"

namespace core {

// In the order of the data. An inbound whose documents don't read stays out, with a warning: without its
// stream settings it would listen without TLS.
std::vector<InboundConfig> BuildInbounds(const store::CoreData& data);

// Takes out what the core refuses, as it would not start at all.
void CleanInboundStream(json::object& stream, const std::string& tag);

void DropInboundsRefusedByXDrive(std::vector<InboundConfig>& inbounds);

}  // namespace core
