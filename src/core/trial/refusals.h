// Finds the inbounds that keep a configuration from starting. The core names only the first, and not always
// that, so it is asked about halves of the list: the number of processes grows with the refused inbounds.
#pragma once

#include "core/config/document.h"
#include "core/program/loader.h"

namespace core {

// Returns the inbounds that fail TryBind, or want the Unix socket of an earlier one. Starts no process.
RefusedInbounds FindUnbindableInbounds(std::span<const InboundConfig> inbounds);

// Returns the inbounds that the loader refuses even when they stand alone. Of `config`, only the variables
// are used.
RefusedInbounds FindRefusedInbounds(Loader& loader, const Config& config,
                                    std::span<const InboundConfig> inbounds);

// Returns the inbounds that fail TryStart with the variables of `config`. Fails if no core starts without
// them.
Result<RefusedInbounds> FindUnstartableInbounds(const Environment& environment, const Config& config,
                                                std::span<const InboundConfig> inbounds);

// Removes the refused inbounds from a list.
void Omit(std::vector<InboundConfig>& inbounds, const RefusedInbounds& refused);

}  // namespace core
