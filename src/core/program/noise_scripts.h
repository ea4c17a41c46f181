// Noise masks of a stream name their script by a path.
#pragma once

#include "base/json.h"

namespace core {

// An inbound or outbound whose relative script paths lead into the bin folder where the script is only there.
RawJson LocalizeNoiseScripts(const RawJson& handler, const std::string& binFolder);

}  // namespace core
