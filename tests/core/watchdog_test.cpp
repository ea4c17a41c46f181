#include "core/watchdog.h"

#include "base/files/files.h"
#include "core/core_fixture.h"
#include "core/program/executable.h"

namespace {

using core::Force;
using testing::IsEmpty;
using testing::SizeIs;

class WatchdogTest : public test::CoreTest {
 protected:
  // A crash takes effect asynchronously, so the tests wait for the process to end before the
  // watchdog looks.
  void WaitForEnd() { ASSERT_TRUE(xray.CurrentProcess()->WaitForEnd(std::chrono::seconds(30))); }

  core::CheckXrayRunningJob watchdog{xray};
};

TEST_F(WatchdogTest, BringsACrashedCoreBackAtTheSecondLook) {
  Start();
  standin.Crash();
  WaitForEnd();
  EXPECT_EQ(crashes, 1);
  watchdog.Run();
  // The first look only notices the crash; a restart here would be too early.
  EXPECT_THAT(standin.Running(), IsEmpty());
  watchdog.Run();
  EXPECT_THAT(standin.Running(), SizeIs(1));
}

TEST_F(WatchdogTest, TriesAFailingCoreLessAndLessOften) {
  const core::Config good = Stored();
  Edit([](core::Config& config) { config.RouterConfig = {R"({"rules":[{"outboundTag":"direct"}]})"}; });
  // The wait doubles after every failure, so the tries come at looks 2, 6, 14 and 30. The next
  // would be at 62, and these 61 looks stop just short of it.
  for (int second = 0; second < 2 + 4 + 8 + 16 + 31; ++second) watchdog.Run();
  EXPECT_EQ(crashes, 4);

  Store(good);
  // The due try succeeds now, and the remaining looks see the core stay up, which resets the long
  // wait.
  for (int second = 0; second < 60; ++second) watchdog.Run();
  ASSERT_TRUE(xray.IsXrayRunning());
  standin.Crash();
  WaitForEnd();
  watchdog.Run();
  watchdog.Run();
  EXPECT_TRUE(xray.IsXrayRunning()) << "a core that had stayed up is brought back at once";
}

TEST_F(WatchdogTest, LeavesAStoppedCoreAlone) {
  Start();
  ASSERT_TRUE(xray.StopXray());
  // Three looks are one more than a crashed core would need, so a stop by hand is told apart from
  // a crash.
  for (int i = 0; i < 3; ++i) watchdog.Run();
  EXPECT_THAT(standin.Running(), IsEmpty());
}

// Restarts, template saves, live changes and kills at once: one core is left, and it runs what is stored.
TEST_F(WatchdogTest, OneCoreIsLeftAfterAStorm) {
  Edit([](core::Config& config) { config.InboundConfigs.push_back(test::Vless("in-1", {"a"})); });
  Start();
  // Results are dropped here and below, because a call may well fail while other threads stop or
  // kill the core.
  const auto restart = [&](int) { (void)xray.RestartXray(Force::Yes); };
  const auto addInbound = [&](int i) {
    Edit([&](core::Config& config) {
      config.InboundConfigs.push_back(test::Vless(fmt::format("new-{}", i), {"a"}));
    });
    (void)xray.RestartXray(Force::No);
  };
  const auto saveTemplate = [&](int i) {
    // A different level each time makes every save a real change.
    Edit([&](core::Config& config) { config.LogConfig = {fmt::format(R"({{"loglevel":"{}"}})", i)}; });
    (void)xray.RestartXray(Force::No);
  };
  const auto addUser = [&](int i) {
    (void)xray.Live().AddUser("vless", 1, {{"email", fmt::format("u{}", i)}, {"id", "x"}});
    (void)xray.GetXrayTraffic();
  };
  const auto kill = [&](int) {
    // Waits for a started core, so that there is something to kill.
    standin.WaitFor("started");
    standin.Kill();
  };
  const auto watch = [&](int) { watchdog.Run(); };
  {
    std::vector<std::jthread> threads;
    // This list is gone when the loop ends, while the threads are still running, so each thread
    // keeps its own copy of its work.
    for (const std::function<void(int)>& work :
         std::vector<std::function<void(int)>>{restart, addInbound, saveTemplate, addUser, kill, watch})
      threads.emplace_back([work] {
        for (int i = 0; i < 10; ++i) work(i);
      });
  }
  while (xray.DidXrayCrash()) watchdog.Run();
  // Settles what the service still owes before the comparisons below.
  xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(standin.Running(), SizeIs(1));
  // The process, the file on disk and the store must all hold the same configuration, and the API
  // must answer on the port the process reports.
  EXPECT_TRUE(core::Equals(*xray.CurrentProcess()->GetConfig(), Stored()));
  EXPECT_EQ(ReadFile(core::GetConfigPath(environment)).value(), core::WriteConfig(Stored()).value());
  EXPECT_TRUE(core::CoreApi::Connect(xray.CurrentProcess()->GetAPIPort())
                  .value()
                  ->QueryStats(std::chrono::seconds(10)));
}

}  // namespace
