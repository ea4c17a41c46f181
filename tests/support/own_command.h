// The panel runs some commands of its own executable. Under test that is the test program, which must have
// them too:
//
//   const test::OwnCommand serve("serve-mtproto", [](const std::string& file) { ... return 1; });
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace test {

class OwnCommand {
 public:
  // Must be global. The command gets one word, and returns the exit status.
  OwnCommand(std::string name, std::function<int(const std::string& word)> run);

  // Returns 1 if the program doesn't have the command.
  static int Run(const std::vector<std::string>& words);
};

}  // namespace test
