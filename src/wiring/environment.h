// What several wings read from the environment in the same way.
#pragma once

#include "base/process/environment.h"

namespace wiring {

// Returns the address that the operator has set in place of the `usual` one, such as a mirror's.
std::string AddressOr(const Environment& environment, const char* variable, const char* usual);

// Returns the folder of the keys that only others can give.
std::string KeysFolder(const Environment& environment);

}  // namespace wiring
