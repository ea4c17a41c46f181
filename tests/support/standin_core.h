// Installs the stand-in core in a test's bin folder. In addition to what standin::Control offers, it reports
// the calls that the core received, in order:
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
  // Creates the folder if it is missing.
  explicit StandinCore(const std::string& binFolder);

  // Kills the cores that still run.
  ~StandinCore();

  // Returns the path of its program.
  static const char* Program();

  // Returns the calls received since the last time, except those that only read.
  std::vector<std::string> Calls();

  // Waits for the next line of the core's log that begins with `words`, searching on from the previous match.
  // Returns "" if the log stays unchanged for 30 s.
  std::string WaitFor(std::string_view words);

  // The process ids of the running cores.
  std::vector<int> Running() const;

  // Kills all running cores with SIGKILL, as the OOM killer would.
  void Kill() const;

  // Makes all running cores exit with a panic and its trace.
  void Crash() const;

  // Waits up to 30 s for the core with this process id to exit. Returns false on timeout.
  bool WaitForEnd(int id) const;

 private:
  const std::string program_;
  std::size_t told_ = 0;
  std::size_t waited_ = 0;
};

}  // namespace test
