// What a core goes on serving while a new configuration is held back.
#pragma once

#include "core/config/document.h"

namespace core {

// Returns `running`, but only with the inbounds and clients that `next` still has.
Config StillServed(const Config& running, const Config& next);

}  // namespace core
