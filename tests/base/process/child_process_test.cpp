#include "base/process/child_process.h"

#include <future>

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/text/text.h"

namespace {

using namespace std::chrono_literals;

Command shell(std::string script) { return {.Program = "sh", .Arguments = {"-c", std::move(script)}}; }

TEST(RunCommandTest, GivesWhatTheProgramWroteAndHowItEnded) {
  const struct {
    Command command;
    const char *output, *errors, *end;
  } cases[] = {
      {shell("cat; echo oops >&2; exit 3"), "", "oops\n", "exit status 3"},
      {{.Program = "/bin/cat", .Input = "a\nb"}, "a\nb", "", "exit status 0"},
      {{.Program = "pwd", .Folder = "/usr"}, "/usr\n", "", "exit status 0"},
      {{.Program = "printf", .Arguments = {"%s|", "a b", "$HOME", ""}}, "a b|$HOME||", "", "exit status 0"},
      {{.Program = "sh", .Arguments = {"-c", "echo $A$B"}, .Environment = {{"A", "x y"}, {"B", "="}}},
       "x y=\n",
       "",
       "exit status 0"},
      {shell("kill -TERM $$"), "", "", "signal: terminated"},
  };
  for (const auto& [command, output, errors, end] : cases) {
    const auto finished = RunCommand({}, command);
    ASSERT_TRUE(finished) << finished.error().Text;
    EXPECT_EQ(finished->Output, output);
    EXPECT_EQ(finished->Errors, errors);
    EXPECT_EQ(finished->Describe(), end);
  }
}

TEST(RunCommandTest, DoesNotWaitForWhatTheProgramLeftBehind) {
  const auto finished = RunCommand({}, shell("sleep 1000 & echo $!"));
  ASSERT_TRUE(finished) << finished.error().Text;
  EXPECT_EQ(::kill(std::stoi(finished->Output), SIGKILL), 0);
}

TEST(RunCommandTest, KeepsTheProgramFromTheTerminalsSignals) {
  const auto finished = RunCommand({}, shell("cut -d ' ' -f 5 /proc/$$/stat"));  // its process group
  EXPECT_NE(std::stoi(finished.value().Output), ::getpgrp());
}

TEST(RunCommandTest, SaysWhyAProgramDoesNotStart) {
  EXPECT_EQ(RunCommand({}, {.Program = "surely-missing"}).error().Text, "surely-missing: not found in PATH");
  EXPECT_EQ(RunCommand({}, {.Program = "/etc/passwd"}).error().Text, "start /etc/passwd: Permission denied");
  EXPECT_EQ(RunCommand({}, {.Program = "ls", .Folder = "/none"}).error().Text,
            "start ls: No such file or directory");
}

TEST(RunCommandTest, EndsWithItsContextAndItsLimit) {
  const Context context;
  std::jthread canceller([&] { context.Cancel(); });
  const auto cancelled = RunCommand(context, shell("exec sleep 1000"));
  EXPECT_TRUE(!cancelled && cancelled.error().Is(Cancelled));
  const auto late = RunCommand(Context().WithTimeout(20ms), shell("exec sleep 1000"));
  EXPECT_TRUE(!late && late.error().Is(Expired));

  EXPECT_EQ(RunCommand({}, {.Program = "yes"}, 1000).error().Text, "yes wrote more than 1000 bytes");
  EXPECT_EQ(RunCommand({}, shell("head -c 3000000 /dev/zero"))->Output.size(), 3'000'000u);
}

TEST(RunCommandTest, ChildrenHaveNoSignalBlockedOrIgnoredAndNoForeignFiles) {
  ::signal(SIGPIPE, SIG_IGN);
  sigset_t signals;
  ::sigemptyset(&signals);
  ::sigaddset(&signals, SIGUSR1);
  ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  const int leak = ::dup(2);
  const auto finished = RunCommand({}, shell("grep -E 'Sig(Blk|Ign)' /proc/self/status; ls /proc/self/fd"));
  EXPECT_EQ(finished->Output, "SigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\n0\n1\n2\n3\n");
  ::close(leak);
  ::pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
  ::signal(SIGPIPE, SIG_DFL);
}

TEST(ChildProcessTest, TellsItsLinesAndThenItsEnd) {
  std::string told;
  std::promise<void> ended;
  const auto child =
      ChildProcess::Start(shell("printf 'a\\r\\n\\nb'; read x; echo never"),
                          {.Line = [&](std::string_view line) { told += fmt::format("[{}]", line); },
                           .Ended =
                               [&](const Finished& finished) {
                                 told += finished.Describe();
                                 ended.set_value();
                               }});
  ASSERT_TRUE(child) << child.error().Text;
  ended.get_future().wait();
  EXPECT_EQ(told, "[a][][bnever]exit status 0");
  EXPECT_FALSE((*child)->Running());
}

TEST(ChildProcessTest, IsSignalledAndKilled) {
  std::promise<void> ready;
  auto child = ChildProcess::Start(shell("trap 'exit 5' TERM; echo; while :; do sleep 0.01; done"),
                                   {.Line = [&](std::string_view) { ready.set_value(); }});
  ready.get_future().wait();
  EXPECT_TRUE((*child)->Running());
  EXPECT_FALSE((*child)->WaitFor(1ms));
  (*child)->Signal(SIGTERM);
  EXPECT_TRUE((*child)->WaitFor(1h));
  (*child)->Signal(SIGTERM);

  std::string end;
  auto other = ChildProcess::Start(shell("exec sleep 1000"),
                                   {.Ended = [&](const Finished& finished) { end = finished.Describe(); }});
  const int id = (*other)->Id();
  other->reset();
  EXPECT_EQ(end, "signal: killed");
  EXPECT_EQ(::kill(id, 0), -1);
}

// The panel of the next test: a process of its own, that prints its child's id and waits to be killed. The
// thread that starts the child ends at once.
TEST(ChildProcessTest, DISABLED_Panel) {
  std::unique_ptr<ChildProcess> child;
  std::thread([&] { child = *ChildProcess::Start(shell("exec sleep 1000"), {}); }).join();
  fmt::print("child {}\n", child->Id());
  std::fflush(stdout);
  child->WaitFor(1h);
}

TEST(ChildProcessTest, DiesWithItsParent) {
  std::promise<std::string> told;
  const auto panel = ChildProcess::Start(
      {.Program = "/proc/self/exe",
       .Arguments = {"--gtest_also_run_disabled_tests", "--gtest_filter=ChildProcessTest.DISABLED_Panel"}},
      {.Line = [&](std::string_view line) {
        if (line.starts_with("child ")) told.set_value(std::string(line.substr(6)));
      }});
  ASSERT_TRUE(panel) << panel.error().Text;
  const std::string child = "/proc/" + told.get_future().get() + "/stat";
  EXPECT_TRUE(ReadFile(child));
  (*panel)->Signal(SIGKILL);
  const auto gone = [&] {
    const auto status = ReadFile(child);
    return !status || status->contains(") Z ");
  };
  while (!gone()) std::this_thread::yield();
}

}  // namespace
