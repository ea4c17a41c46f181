#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/small_server.h"
#include "support/standin_core.h"

namespace {

class PanelTest : public test::PanelTest {};

std::size_t countOfTokens(const test::RunningPanel& panel) {
  return panel.Get("/setting/apiTokens").at("obj").as_array().size();
}

// The fixture has already made one token in each panel, so the new one makes 2 in the first while
// the second stays at 1.
TEST_P(PanelTest, SeveralLiveInOneProcess) {
  test::RunningPanel& one = StartPanel();
  test::RunningPanel& other = StartPanel();
  EXPECT_EQ(one.Post("/setting/apiTokens/create", {{"name", "new"}}).at("success"), true);
  EXPECT_EQ(countOfTokens(one), 2);
  EXPECT_EQ(countOfTokens(other), 1);
  EXPECT_NE(one.Panel->NewUser->Password, other.Panel->NewUser->Password);
}

TEST_P(PanelTest, ARestartAnswersWhatRunsAndReadsTheSettingsAfresh) {
  test::RunningPanel& panel = StartPanel();
  const std::string body = R"({"name": "during the restart"})";
  test::Line running(panel.Port);
  // The head promises a body and waits for the interim 100, so the request is known to be under
  // way before the restart begins. The body follows once the restart has been set going, and must
  // still be answered.
  running.Send(
      fmt::format("POST /panel/api/setting/apiTokens/create HTTP/1.1\r\nHost: a\r\n{}"
                  "Content-Type: application/json\r\nExpect: 100-continue\r\nContent-Length: {}\r\n\r\n",
                  panel.Authorization, body.size()));
  ASSERT_THAT(running.ReadUntil("\r\n\r\n"), testing::HasSubstr("100"));

  ASSERT_TRUE(panel.Panel->Wings.Storage.Settings.SetString("webBasePath", "/new/"));
  std::thread restart([&] { EXPECT_TRUE(panel.Panel->Restart()); });
  std::thread others([&] {
    int status = 404;  // 0 would be a refused connection
    // The server that ends may ask to come back later.
    while (status == 404 || status == 503) status = test::Ask(panel.Port, "GET /new/").Status;
    EXPECT_EQ(status, 200);
  });
  running.Send(body);
  EXPECT_THAT(running.ReadAnswer().Body, testing::HasSubstr("during the restart"));
  restart.join();
  others.join();
  EXPECT_EQ(test::Ask(panel.Port, "GET /").Status, 404);
}

TEST_P(PanelTest, ARestartThatCannotListenMayBeTriedAgain) {
  test::RunningPanel& panel = StartPanel();
  {
    const test::SmallServer other([](test::Peer&) {});
    ASSERT_TRUE(panel.Panel->Wings.Storage.Settings.SetInt("webPort", other.Port()));
    EXPECT_FALSE(panel.Panel->Restart());
    EXPECT_FALSE(panel.Panel->IsServing());
    // The setting still names this port, so the later Start() listens here once the block has
    // ended and the small server has let go of it.
    panel.Port = other.Port();
  }
  EXPECT_TRUE(panel.Panel->Start());
  EXPECT_EQ(countOfTokens(panel), 1);
}

TEST_P(PanelTest, ServesFromThisMachineWhileItsAddressIsMissing) {
  const auto variables = FreshVariables();
  test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  test::RunningPanel& panel = StartPanel(variables);
  ASSERT_TRUE(panel.Panel->Wings.Storage.Settings.SetString("webListen", "192.0.2.1"));
  // Without the reset, Open() would run while the old panel is still alive, as an assignment
  // destroys the old value last.
  panel.Panel.reset();
  panel.Panel = app::Panel::Open(panel.Environment, {}).value();
  EXPECT_TRUE(panel.Panel->Start());
  EXPECT_EQ(core.Running().size(), 1);
  EXPECT_EQ(countOfTokens(panel), 1);
  EXPECT_FALSE(panel.Panel->HasAddressNow());
  ASSERT_TRUE(panel.Panel->Wings.Storage.Settings.SetString("webListen", "127.0.0.2"));
  EXPECT_TRUE(panel.Panel->HasAddressNow());
  EXPECT_TRUE(panel.Panel->Restart());
  EXPECT_FALSE(panel.Panel->LacksAddress());
}

TEST_P(PanelTest, ANewPanelLeavesThePortsOfOthersAlone) {
  const auto other = web::Listener::Open("127.0.0.1", 11111);  // it fails if somebody has the port already
  test::RunningPanel& panel = StartPanel();
  // The fixture stored a template with ports of its own. Without that row the panel has to make
  // one again, and must avoid 11111, which is taken.
  ASSERT_TRUE(
      panel.Panel->Wings.Storage.Database.Execute("DELETE FROM settings WHERE key = 'xrayTemplateConfig'"));
  panel.Panel.reset();
  panel.Panel = app::Panel::Open(panel.Environment, {}).value();
  ASSERT_TRUE(panel.Panel->Start());
  EXPECT_THAT(panel.Panel->Wings.Storage.Settings.GetXrayConfigTemplate().value(),
              testing::Not(testing::HasSubstr("11111")));
}

TEST_P(PanelTest, TheCoreRunsOnOverARestartAndEndsWithThePanel) {
  const auto variables = FreshVariables();
  test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  test::RunningPanel& panel = StartPanel(variables);
  const std::vector<int> running = core.Running();
  EXPECT_EQ(running.size(), 1);
  EXPECT_TRUE(panel.Panel->Restart());
  EXPECT_EQ(core.Running(), running);
  panel.Panel->Stop();
  EXPECT_THAT(core.Running(), testing::IsEmpty());
}

TEST_ON_BOTH_ENGINES(PanelTest);

}  // namespace
