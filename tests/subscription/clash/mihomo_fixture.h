// A strict stand-in for the reader of Clash profiles.
#pragma once

#include "base/json/json.h"

namespace test {

// Returns the parsed profile. Fails for what mihomo refuses, for what it accepts but misreads, and for a key
// that the type of proxy doesn't have.
Result<json::value> ReadAsMihomo(std::string_view yaml);

}  // namespace test
