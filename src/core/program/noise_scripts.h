// Resolves the paths of the scripts that a stream's noise masks refer to.
#pragma once

#include "base/json/json.h"

namespace core {

// Returns the inbound or outbound with each relative script path made absolute, if the script exists in
// `binFolder` but not in the working directory.
RawJson LocalizeNoiseScripts(const RawJson& handler, const std::string& binFolder);

}  // namespace core
