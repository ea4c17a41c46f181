// Unused ports for the servers of tests.
#pragma once

#include <cstdint>

namespace test {

// Returns a port on loopback, for streams or datagrams, that stays reserved until this process exits.
std::int64_t FreePort();

}  // namespace test
