// Unused ports for the servers of tests.
#pragma once

#include <cstdint>

namespace test {

// Returns a TCP port on loopback that stays reserved until this process exits.
std::int64_t FreePort();

}  // namespace test
