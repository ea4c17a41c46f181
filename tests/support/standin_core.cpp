/*
 * Puts a test program where the core's binary belongs and follows it through its log. Calls and
 * WaitFor each keep their own place in the log, so neither takes lines from the other. Running
 * takes process ids from the log and checks them against /proc; Kill and Crash signal the
 * processes it finds.
 */
#include "support/standin_core.h"

#include <csignal>
#include <filesystem>
#include <fstream>

#include <poll.h>
#include <sys/inotify.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "base/files/descriptor.h"
#include "core/program/executable.h"

namespace test {
namespace {

constexpr int patience = 30'000;  // ms

// Commands and calls that change nothing.
constexpr std::string_view readings[] = {"run",           "started",         "version",
                                         "test",          "convert",         "QueryStats",
                                         "GetUsersStats", "GetBalancerInfo", "TestRoute"};

std::string_view nameOf(std::string_view line) { return line.substr(0, line.find(' ')); }

// An exited process has no command line, and a process that reused the id has a different one.
bool runs(int id, const std::string& program) {
  // Zero bytes separate the arguments, so the first piece is the program. A missing file leaves it
  // empty.
  std::ifstream file(fmt::format("/proc/{}/cmdline", id));
  std::string command;
  std::getline(file, command, '\0');
  return command == program;
}

}  // namespace

StandinCore::StandinCore(const std::string& binFolder)
    : Control(binFolder), program_(binFolder + "/" + core::GetBinaryName()) {
  std::filesystem::create_directories(binFolder);
  // create_symlink fails if the name is taken, so one from before must go.
  std::filesystem::remove(program_);
  std::filesystem::create_symlink(Program(), program_);
  // Creates the log if it is missing and keeps what it has, so that WaitFor has a file to watch.
  std::ofstream(LogPath(), std::ios::app);
}

StandinCore::~StandinCore() { Kill(); }

const char* StandinCore::Program() { return STANDIN_CORE; }

std::vector<std::string> StandinCore::Calls() {
  const std::vector<std::string> lines = Lines();
  std::vector<std::string> calls;
  for (; told_ < lines.size(); ++told_)
    if (std::ranges::find(readings, nameOf(lines[told_])) == std::end(readings))
      calls.push_back(lines[told_]);
  return calls;
}

std::string StandinCore::WaitFor(std::string_view words) {
  const int watch = inotify_init1(IN_CLOEXEC);
  // The watch starts before the log is read, so a line written between reading and polling still
  // wakes the poll.
  inotify_add_watch(watch, LogPath().c_str(), IN_MODIFY);
  std::string found;
  while (found.empty()) {
    const std::vector<std::string> lines = Lines();
    // Lines passed over here are used up: a later WaitFor does not find them.
    while (waited_ < lines.size() && found.empty())
      if (const std::string& line = lines[waited_++]; line.starts_with(words)) found = line;
    pollfd change{watch, POLLIN, 0};
    // The patience starts anew with each change of the log. When it runs out, the result is empty.
    if (!found.empty() || poll(&change, 1, patience) <= 0) break;
    char events[4096];
    // Takes the events away, or the next poll would return at once.
    if (::read(watch, events, sizeof(events)) < 0) break;
  }
  close(watch);
  return found;
}

std::vector<int> StandinCore::Running() const {
  std::vector<int> ids;
  // For "started 123", substr(8) leaves "123". Processes that have ended stay in the log, so each
  // id is checked.
  for (const std::string& line : Lines())
    if (nameOf(line) == "started")
      if (const int id = std::stoi(line.substr(8)); runs(id, program_)) ids.push_back(id);
  return ids;
}

void StandinCore::Kill() const {
  for (const int id : Running()) {
    kill(id, SIGKILL);
    WaitForEnd(id);
  }
}

bool StandinCore::WaitForEnd(int id) const {
  // A pidfd becomes readable when its process ends, and unlike waitpid it needs no child. It is
  // opened before runs() looks, so if the program still has the id then, the descriptor belongs to
  // it and not to a successor.
  const Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, id, 0)));
  pollfd end{process.Get(), POLLIN, 0};
  return !runs(id, program_) || poll(&end, 1, patience) == 1;
}

// Unlike Kill, this returns without waiting for the end.
void StandinCore::Crash() const {
  for (const int id : Running()) kill(id, SIGUSR1);
}

}  // namespace test
