// What the code under test has complained about.
#pragma once

#include <string>
#include <vector>

namespace test {

// Returns the warnings and errors in the log since the last call, oldest first.
std::vector<std::string> NewWarnings();

// Returns once such a warning or error has come since the last call of NewWarnings. Fails the test if none
// does within 20 s.
void WaitForWarning(const std::string& text);

}  // namespace test
