// Assembles the stored inbounds that the core itself serves, with the clients that may connect.
#pragma once

#include "core/assembly/draft.h"
#include "store/views/core_data.h"

namespace core {

// Why an inbound with a server of the panel's own has no way into the core.
inline constexpr const char* TagIsTaken = "its tag is taken in the core's template";

// Removes these inbounds, if the draft has them, and notes them there for the pages.
void LeaveOutInbounds(Draft& draft, RefusedInbounds inbounds);

// Keeps the order of `data`. Leaves out an inbound whose settings or stream settings don't parse: without its
// stream settings it would listen without TLS.
void AddInbounds(Draft& draft, const store::CoreData& data);

// Leaves out the inbounds that fail ValidateXDriveInbound.
void DropInboundsRefusedByXDrive(Draft& draft);

}  // namespace core
