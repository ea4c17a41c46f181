// What the code under test has complained about.
#pragma once

#include <string>
#include <vector>

namespace test {

// Returns the warnings and errors in the log since the last call, oldest first.
std::vector<std::string> NewWarnings();

}  // namespace test
