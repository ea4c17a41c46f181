// The stand-in for mtg, tests/standin_mtg/mtg, which also tells how its clients talk.
#pragma once

#include <string>
#include <vector>

namespace test {

// Puts it into the folder where a panel expects the program.
void InstallMtg(const std::string& binFolder, const std::string& options = "");

// Returns the processes that run it with a file of that folder.
std::vector<int> MtgProcesses(const std::string& binFolder);

// A secret with this digit as its key.
std::string MtgSecret(char digit);

}  // namespace test
