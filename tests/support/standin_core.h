// The stand-in core in a test's bin folder. Beside what standin::Control offers, it tells what the core was
// asked, in order:
//
//   test::StandinCore core(binFolder);
//   core.Give("AddUser", {.Error = "User a already exists."});  // the next call fails
//   core.WaitFor("started");
//   EXPECT_THAT(core.Calls(), ElementsAre("RemoveUser in-443 a", "AddInbound in-444"));
#pragma once

#include "standin_core/control.h"

namespace test {

class StandinCore : public standin::Control {
 public:
  explicit StandinCore(const std::string& binFolder);  // makes the folder, if need be
  ~StandinCore();  // ends cores that still run

  // The calls since the last Calls, without those that only read.
  std::vector<std::string> Calls();

  // The next line that begins with these words, after the one that was waited for last. "" when none comes.
  std::string WaitFor(std::string_view words);

  std::vector<int> Running() const;  // process ids of the cores that run now
  void Kill() const;  // all of them, as the system does when it is out of memory
  void Crash() const;  // with a panic and its trace
  bool WaitForEnd(int id) const;  // false when that core runs on

 private:
  const std::string program_;
  std::size_t told_ = 0;
  std::size_t waited_ = 0;
};

}  // namespace test
