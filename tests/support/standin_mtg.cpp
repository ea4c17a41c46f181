#include "support/standin_mtg.h"

#include <filesystem>
#include <fstream>

#include "base/files/files.h"
#include "base/text/text.h"

namespace test {

void InstallMtg(const std::string& binFolder, const std::string& options) {
#if defined(__aarch64__)
  const std::string program = binFolder + "/mtg-linux-arm64";
#else
  const std::string program = binFolder + "/mtg-linux-amd64";
#endif
  std::filesystem::create_directories(binFolder);
  // Unlinking instead of overwriting lets a process that still has the old file open keep its
  // content.
  std::filesystem::remove(program);
  // Its name must stay in the command line, as that of a compiled program does.
  std::ofstream(program) << "#!/usr/bin/env python3\nimport sys\nsys.argv += \"" << options
                         << "\".split()\nexec(compile(open('" STANDIN_MTG "').read(), 'mtg', 'exec'))\n";
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
}

std::vector<int> MtgProcesses(const std::string& binFolder) {
  std::vector<int> processes;
  std::error_code error;
  // A process can end between the listing and the read, so an unreadable command line counts as
  // empty.
  for (const auto& entry : std::filesystem::directory_iterator("/proc", error))
    if (const auto id = ParseInteger(entry.path().filename().string()))
      if (ReadFile(entry.path() / "cmdline").value_or("").contains(binFolder + "/mtproto/mtg-"))
        processes.push_back(static_cast<int>(*id));
  return processes;
}

std::string MtgSecret(char digit) { return "ee" + std::string(32, digit) + "61f434d31dcc48e132"; }

}  // namespace test
