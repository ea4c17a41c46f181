// Ports of this machine that nobody uses.
#pragma once

#include <cstdint>

namespace test {

std::int64_t FreePort();  // belongs to this process until its end

}  // namespace test
