#include "core/program/process.h"

#include <csignal>
#include <filesystem>

#include <sys/wait.h>
#include <unistd.h>

#include "base/files/files.h"
#include "core/core_fixture.h"
#include "core/program/executable.h"
#include "net/http_client.h"
#include "support/own_command.h"
#include "support/small_server.h"

namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class ProcessTest : public test::CoreTest {
 protected:
  // The process refers back to the fixture through its callback, so it must not outlive the test.
  // Without a path it uses the usual configuration file.
  core::Process Make(const std::string& path = "") {
    return {environment, Stored(), [this](const Error& error) { crashed_ = error.Text; }, path};
  }

  std::string crashed_;
};

TEST_F(ProcessTest, RunsUntilItIsStopped) {
  core::Process process = Make();
  EXPECT_EQ(process.Stop().error().Text, "xray is not running");
  ASSERT_TRUE(process.Start());
  EXPECT_EQ(process.Start().error().Text, "xray is already running");
  EXPECT_EQ(process.GetXrayVersion(), "26.7.28");
  ASSERT_NE(standin.WaitFor("started"), "");
  EXPECT_TRUE(process.Stop());
  EXPECT_FALSE(process.IsRunning());
  // An end that was asked for is neither an error nor a crash, although the process was ended from
  // outside.
  EXPECT_EQ(process.GetErr(), std::nullopt);
  EXPECT_EQ(crashed_, "");
  EXPECT_TRUE(std::filesystem::exists(core::GetConfigPath(environment)));
}

TEST_F(ProcessTest, TellsHowItEnded) {
  // GetErr tells the exit status, while GetResult prefers what the core printed: "Failed to start:
  // no" instead of "exit status 23". The bare status 1 is not reported as a crash; the other two
  // are.
  const struct {
    standin::Order Order;
    const char* Error;
    const char* Result;
    bool IsCrash;
  } cases[] = {
      {{.Status = 1}, "exit status 1", "exit status 1", false},
      {{.Print = "Failed to start: no\n", .Status = 23}, "exit status 23", "Failed to start: no", true},
      {{.Print = "panic: no\n\ntrace\n", .Status = 2}, "exit status 2", "panic: no", true},
  };
  for (const auto& end : cases) {
    // The fixture keeps the last crash, so it would otherwise carry over into the next case.
    crashed_.clear();
    standin.Give("run", end.Order);
    core::Process process = Make();
    ASSERT_TRUE(process.Start());
    ASSERT_TRUE(process.WaitForEnd(std::chrono::seconds(30)));
    EXPECT_EQ(process.GetErr()->Text, end.Error);
    EXPECT_EQ(process.GetResult(), end.Result);
    EXPECT_EQ(crashed_, end.IsCrash ? end.Error : "");
  }
}

TEST_F(ProcessTest, VersionIsUnknownWhenTheCoreDoesNotTell) {
  // The answer has a name but no number behind it.
  standin.Give("version", {.Print = "Xray\n"});
  core::Process process = Make();
  ASSERT_TRUE(process.Start());
  EXPECT_EQ(process.GetXrayVersion(), "Unknown");
}

TEST_F(ProcessTest, AnUnusableConfigurationLeavesTheOldFile) {
  // Writes a usable file without starting anything, so that there is something to lose.
  ASSERT_TRUE(Make().PersistConfig());
  const std::string old = ReadFile(core::GetConfigPath(environment)).value();
  // A lone brace is no JSON, so generating the new text fails before the old file is touched.
  Edit([](core::Config& config) { config.LogConfig = {"{"}; });
  core::Process process = Make();
  const Result<void> started = process.Start();
  ASSERT_FALSE(started);
  EXPECT_THAT(started.error().Text, HasSubstr("Failed to generate XRAY configuration files: "));
  EXPECT_EQ(process.GetErr()->Text, started.error().Text);
  EXPECT_EQ(ReadFile(core::GetConfigPath(environment)).value(), old);
}

TEST_F(ProcessTest, ATrialCoreTakesItsFileWithIt) {
  const std::string path = folder / "bin/xray_test_1.json";
  core::Process process = Make(path);
  ASSERT_TRUE(process.Start());
  EXPECT_TRUE(std::filesystem::exists(path));
  EXPECT_FALSE(std::filesystem::exists(core::GetConfigPath(environment)));
  // A trial core serves no clients, so there are no connections to keep track of.
  EXPECT_EQ(process.GetConnections(), nullptr);
  EXPECT_TRUE(process.Stop());
  // The usual file stays after a stop, but the one of a trial core is removed with it.
  EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(ProcessTest, TheAccessLogComesByThePanelAndLooksAsBefore) {
  const std::string log = folder / "access.log";
  const std::int64_t port = test::FreePort();
  const test::SmallServer site([](test::Peer& peer) {
    while (peer.ReadRequest()) peer.Write(test::HttpAnswer("hello"));
  });
  // The socks inbound gives the test a way to send real traffic through the core, which is what
  // makes it write an access line.
  Edit([&](core::Config& config) {
    config.LogConfig = {fmt::format(R"({{"access":"{}","maskAddress":"half"}})", log)};
    config.InboundConfigs.push_back({.Port = port, .Protocol = "socks", .Tag = "in"});
  });
  core::Process process = Make();
  EXPECT_EQ(process.GetConnections(), nullptr);
  ASSERT_TRUE(process.Start());
  ASSERT_NE(standin.WaitFor("started"), "");
  EXPECT_EQ(process.GetConnections()->Obstacle(), "");
  EXPECT_EQ(core::GetAccessLogPath(environment).value(), log);

  // The request goes through the core to the small server. Both are on the local machine, hence
  // AllowPrivate.
  const auto answer = net::HttpClient().Send({}, {.Url = fmt::format("http://127.0.0.1:{}/", site.Port()),
                                                  .Proxy = fmt::format("socks5://127.0.0.1:{}", port),
                                                  .AllowPrivate = true});
  EXPECT_TRUE(answer) << answer.error().Text;
  // The line may reach the file after the answer is back, so the loop below looks every 10 ms, for
  // up to 30 seconds.
  const Context patience = Context().WithTimeout(std::chrono::seconds(30));
  while (ReadFile(log).value_or("").empty()) ASSERT_TRUE(patience.Sleep(std::chrono::milliseconds(10)));
  EXPECT_THAT(ReadFile(log).value(),
              testing::MatchesRegex(".* from 127\\.0\\.\\*\\.\\*:[0-9]* accepted "
                                    "tcp:127\\.0\\.\\*\\.\\*:[0-9]* \\[in -> .*\\]\n"));
}

TEST_F(ProcessTest, WithoutAnExecutableItDoesNotStart) {
  std::filesystem::remove(core::GetBinaryPath(environment));
  core::Process process = Make();
  EXPECT_FALSE(process.Start());
  EXPECT_FALSE(process.IsRunning());
}

// A panel that can be killed, with its core's files in a folder.
const test::OwnCommand runCore("run-core", [](const std::string& binFolder) {
  const Environment environment{{{"TOLVI_BIN_FOLDER", binFolder}, {"TOLVI_LOG_FOLDER", binFolder}}};
  core::Process process(environment, test::EmptyConfig());
  // After a good start the command waits without end: it has to be killed from outside.
  if (!process.Start()) return 1;
  while (true) pause();
});

TEST_F(ProcessTest, DiesWithThePanel) {
  const std::string binFolder = folder / "bin";
  const pid_t panel = fork();
  if (panel == 0) {
    // The forked copy at once becomes a fresh run of this test program, told by "run-core" to act
    // as the panel. If that fails, _exit ends the copy before it can go on with the test.
    execl("/proc/self/exe", "core_tests", "run-core", binFolder.c_str(), nullptr);
    _exit(1);
  }
  ASSERT_NE(standin.WaitFor("started"), "");
  ASSERT_THAT(standin.Running(), SizeIs(1));
  // Noted before the kill, as the core's number can no longer be asked for afterwards.
  const int core = standin.Running().front();
  // SIGKILL cannot be caught, so the panel has no chance to stop its core; the core must end all
  // the same.
  kill(panel, SIGKILL);
  waitpid(panel, nullptr, 0);
  EXPECT_TRUE(standin.WaitForEnd(core));
  EXPECT_THAT(standin.Running(), IsEmpty());
}

TEST(CoreFiles, AreNamedInItsConfiguration) {
  const test::TemporaryFolder folder;
  const Environment environment{{{"TOLVI_BIN_FOLDER", folder.Path()}}};
  // Without a configuration file there is no answer at all, which differs from a file that names
  // no log.
  EXPECT_FALSE(core::GetAccessLogPath(environment));
  // An access entry that is no text, or no log section, gives an empty path and not an error. The
  // file is rewritten in each round, so the path has to be read anew each time.
  for (const auto& [config, path] : std::map<std::string, std::string>{
           {R"({"log":{"access":"/a"}})", "/a"}, {R"({"log":{"access":1}})", ""}, {"{}", ""}}) {
    ASSERT_TRUE(WriteFile(core::GetConfigPath(environment), config));
    EXPECT_EQ(core::GetAccessLogPath(environment).value(), path);
  }
}

}  // namespace
