// Ports of this machine that nobody uses.
#pragma once

#include <cstdint>

namespace test {

std::int64_t FreePort();  // never the same twice in one process

}  // namespace test
