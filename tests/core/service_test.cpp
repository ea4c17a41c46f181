#include "core/service.h"

#include "base/files.h"
#include "core/core_test.h"
#include "core/executable.h"

namespace {

using core::Force;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::StartsWith;

class XrayServiceTest : public test::CoreTest {
 protected:
  void EditInbound(std::size_t at, const core::InboundConfig& inbound) {
    Edit([&](core::Config& config) {
      if (config.InboundConfigs.size() <= at) config.InboundConfigs.push_back(inbound);
      else config.InboundConfigs[at] = inbound;
    });
  }

  int Id() const { return standin.Running().empty() ? 0 : standin.Running().front(); }
};

TEST_F(XrayServiceTest, StartsTheCoreWithWhatIsStored) {
  EXPECT_EQ(xray.GetXrayVersion(), "Unknown");
  EXPECT_EQ(xray.GetXrayAPIPort(), 0);
  Start();
  EXPECT_TRUE(xray.IsXrayRunning());
  EXPECT_EQ(xray.GetXrayVersion(), "26.7.28");
  EXPECT_EQ(xray.GetXrayAPIPort(), Stored().InboundConfigs.front().Port);
  EXPECT_EQ(ReadFile(core::GetConfigPath(environment)).value(), core::WriteConfig(Stored()).value());
  EXPECT_THAT(standin.Running(), SizeIs(1));
}

TEST_F(XrayServiceTest, StoppedByTheOperatorItStaysSoUntilForced) {
  EXPECT_TRUE(xray.StopXray().error().Is(core::XrayNotRunning));
  Start();
  EXPECT_TRUE(xray.StopXray());
  EXPECT_THAT(standin.Running(), IsEmpty());
  EXPECT_FALSE(xray.DidXrayCrash());
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_FALSE(xray.IsXrayRunning());
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_TRUE(xray.IsXrayRunning());
}

TEST_F(XrayServiceTest, LeavesACoreInStepAlone) {
  Start();
  const int id = Id();
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_EQ(Id(), id);
  EXPECT_THAT(standin.Calls(), IsEmpty());

  xray.SetToNeedRestart();
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_NE(Id(), id);
}

TEST_F(XrayServiceTest, ChangesTheRunningCoreWhereItCan) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  Start();
  const int id = Id();
  EditInbound(1, test::Vless("in-1", {"a", "b"}, inbound.Port));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre(StartsWith("AddUser in-1 b")));
  EXPECT_EQ(ReadFile(core::GetConfigPath(environment)).value(), core::WriteConfig(Stored()).value());

  EditInbound(2, test::Vless("in-2", {"c"}));
  Edit([](core::Config& config) {
    config.OutboundConfigs.Text.insert(config.OutboundConfigs.Text.size() - 1,
                                       R"(,{"protocol":"freedom","tag":"other"})");
    config.RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api","type":"field"},)"
                           R"({"inboundTag":["in-2"],"outboundTag":"other","type":"field"}]})"};
  });
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddOutbound other", "AddInbound in-2", "AddRule"));
  EXPECT_EQ(Id(), id);
}

TEST_F(XrayServiceTest, RestartsToCutOffClientsThatLeft) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a", "b"});
  EditInbound(1, inbound);
  Start();
  const int first = Id();
  EditInbound(1, test::Vless("in-1", {"a"}, inbound.Port));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_NE(Id(), first);

  restartOnClientDisable = false;
  const int second = Id();
  standin.Calls();
  EditInbound(1, test::Vless("in-1", {}, inbound.Port));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_EQ(Id(), second);
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 a"));
}

// Its configuration never knew them, so it looks unchanged.
TEST_F(XrayServiceTest, RestartsToCutOffClientsThatCameAndLeftLive) {
  EditInbound(1, test::Vless("in-1", {"a"}));
  Start();
  const int id = Id();
  const json::object user{{"email", "b"}, {"id", "x"}};
  EXPECT_TRUE(xray.AddUser("vless", "in-1", user));
  EXPECT_TRUE(xray.RemoveUser("in-1", "b"));
  EXPECT_TRUE(xray.AddUser("vless", "in-1", user));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_EQ(Id(), id);

  EXPECT_TRUE(xray.RemoveUser("in-1", "b"));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_NE(Id(), id);
}

TEST_F(XrayServiceTest, RestartsWhenALiveChangeFailed) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  Start();
  const int id = Id();
  EXPECT_TRUE(xray.DelInbound("in-1"));
  standin.Give("AddInbound", {.Error = "listen tcp: bind: address already in use"});
  EXPECT_FALSE(xray.AddInbound(inbound));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_NE(Id(), id);

  // What the next configuration makes up for costs no restart.
  const int second = Id();
  standin.Give("AddUser", {.Error = "no"});
  EXPECT_FALSE(xray.AddUser("vless", "in-1", {{"email", "b"}, {"id", "x"}}));
  EditInbound(1, test::Vless("in-1", {"a", "b"}, inbound.Port));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_TRUE(xray.RestartXray(Force::No));
  EXPECT_EQ(Id(), second);
}

TEST_F(XrayServiceTest, HoldsBackWhatTheCoreWouldRefuse) {
  Start();
  const int id = Id();
  const core::Config good = Stored();
  Edit([](core::Config& config) { config.RouterConfig = {R"({"rules":[{"outboundTag":"direct"}]})"}; });
  for (const Force force : {Force::Yes, Force::No}) {
    const Result<void> refused = xray.RestartXray(force);
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error().Text, StartsWith("xray config refused: "));
    EXPECT_EQ("xray " + xray.GetHeldBackConfig(), refused.error().Text);
  }
  EXPECT_EQ(Id(), id);
  EXPECT_THAT(standin.Calls(), IsEmpty());

  Store(good);
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_EQ(xray.GetHeldBackConfig(), "");
}

TEST_F(XrayServiceTest, ARefusalThatShowsTooLateGivesTheOldCoreBack) {
  const core::InboundConfig inbound = test::Vless("in-1", {"a"});
  EditInbound(1, inbound);
  Start();
  const core::Config old = Stored();
  standin.Give("AddUser", {.Error = "no"});
  standin.Give("test", {.Print = "Failed to start: no\n", .Status = 23});
  EditInbound(1, test::Vless("in-1", {"a", "b"}, inbound.Port));
  EXPECT_EQ(xray.RestartXray(Force::No).error().Text, "xray config refused: Failed to start: no");
  EXPECT_TRUE(core::Equals(*xray.CurrentProcess()->GetConfig(), old));
  EXPECT_THAT(standin.Running(), SizeIs(1));
  EXPECT_NE(xray.GetHeldBackConfig(), "");
}

TEST_F(XrayServiceTest, HoldsBackInboundsThatTakeEachOthersPort) {
  EditInbound(1, test::Vless("in-1", {}));
  Start();
  EditInbound(2, test::Vless("in-2", {}, Stored().InboundConfigs[1].Port));
  const Result<void> refused = xray.RestartXray(Force::Yes);
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().Text,
              StartsWith("xray config refused: inbounds \"in-1\" and \"in-2\" both bind"));
  EXPECT_TRUE(xray.IsXrayRunning());
}

TEST_F(XrayServiceTest, ACheckThatNobodyAnswersHoldsNothingBack) {
  Start();
  const int id = Id();
  standin.Give("test", {.Print = "segmentation fault\n", .Status = 139});
  EXPECT_TRUE(xray.RestartXray(Force::Yes));
  EXPECT_NE(Id(), id);
}

TEST_F(XrayServiceTest, TellsWhyTheCoreDoesNotStart) {
  Edit([](core::Config& config) { config.RouterConfig = {R"({"rules":[{"outboundTag":"direct"}]})"}; });
  const Result<void> started = xray.RestartXray(Force::Yes);
  ASSERT_FALSE(started);
  EXPECT_THAT(started.error().Text, HasSubstr("this rule has no effective fields"));
  EXPECT_THAT(xray.GetXrayResult(), HasSubstr("this rule has no effective fields"));
  EXPECT_EQ(xray.GetXrayErr()->Text, "exit status 23");
  EXPECT_TRUE(xray.DidXrayCrash());
}

TEST_F(XrayServiceTest, WaitsForAPortThatIsStillHeld) {
  standin.Give("run", {.Print = "Failed to start: bind: address already in use\n", .Status = 255});
  standin.Give("run", {.Print = "Failed to start: bind: address already in use\n", .Status = 255});
  Start();
  EXPECT_TRUE(xray.IsXrayRunning());
  EXPECT_EQ(crashes, 0);
}

TEST_F(XrayServiceTest, PendingRestartsAreMadeUpFor) {
  Start();
  xray.SetToNeedReconcile();
  xray.SetToNeedRestart();
  EditInbound(1, test::Vless("in-1", {}, Stored().InboundConfigs.front().Port));
  xray.ApplyPendingRestart();  // refused
  EditInbound(1, test::Vless("in-1", {}));
  xray.ApplyPendingRestart();
  EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound in-1"));
  EXPECT_FALSE(xray.IsNeedRestartAndSetFalse());
}

TEST_F(XrayServiceTest, LiveChangesTryAgainWhenTheConnectionWasLost) {
  EXPECT_EQ(xray.RemoveUser("in-1", "a").error().Text, "local xray is not running");
  EditInbound(1, test::Vless("in-1", {"a"}));
  Start();
  standin.Give("RemoveUser", {.Disconnect = true});
  EXPECT_TRUE(xray.RemoveUser("in-1", "a"));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 a", "RemoveUser in-1 a"));
}

}  // namespace
