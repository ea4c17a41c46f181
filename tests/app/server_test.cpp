// The routes below /server on a whole panel, with the stand-in core.
#include <fstream>

#include <gmock/gmock.h>

#include "app/panel_test.h"
#include "base/files.h"
#include "core/executable.h"
#include "support/json.h"
#include "support/standin_core.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class ServerTest : public test::PanelTest {
 protected:
  void TearDown() override {
    PanelTest::TearDown();
    Core.reset();
  }

  test::RunningPanel& StartWithCore() {
    const auto variables = FreshVariables();
    Core.emplace(variables.at("TOLVI_BIN_FOLDER"));
    return StartPanel(variables);
  }

  std::optional<test::StandinCore> Core;
};

json::value coreOf(const test::RunningPanel& panel) {
  return panel.Get("/server/status").at("obj").at("xray");
}

TEST_P(ServerTest, TheStatusSaysWhereAMissingCoreBelongs) {
  test::RunningPanel& panel = StartPanel();
  EXPECT_EQ(coreOf(panel).at("state"), "error");
  EXPECT_EQ(FindText(coreOf(panel), "errorMsg"),
            "the core's executable is missing; it belongs at " + core::GetBinaryPath(panel.Environment));
  EXPECT_EQ(panel.Post("/server/restartXrayService", {}).at("success"), false);
  EXPECT_EQ(panel.Get("/server/getNewX25519Cert").at("success"), false);
}

TEST_P(ServerTest, TheStatusFollowsAStopAndARestartAtOnce) {
  test::RunningPanel& panel = StartWithCore();
  EXPECT_EQ(coreOf(panel).at("state"), "running");
  EXPECT_EQ(panel.Post("/server/stopXrayService", {}).at("msg"), "Xray has been successfully stopped.");
  EXPECT_EQ(coreOf(panel).at("state"), "stop");
  EXPECT_THAT(Core->Running(), IsEmpty());
  EXPECT_EQ(panel.Post("/server/restartXrayService", {}).at("success"), true);
  EXPECT_EQ(coreOf(panel).at("state"), "running");
}

TEST_P(ServerTest, TheCoreMakesEveryKindOfKey) {
  test::RunningPanel& panel = StartWithCore();
  const auto keysOf = [](const json::object& answer) {
    std::vector<std::string> keys;
    for (const auto& [key, value] : answer.at("obj").as_object())
      if (!value.as_string().empty()) keys.push_back(key);
    return keys;
  };
  EXPECT_THAT(keysOf(panel.Get("/server/getNewUUID")), ElementsAre("uuid"));
  EXPECT_THAT(keysOf(panel.Get("/server/getNewX25519Cert")), ElementsAre("privateKey", "publicKey"));
  EXPECT_THAT(keysOf(panel.Get("/server/getNewmldsa65")), ElementsAre("seed", "verify"));
  EXPECT_THAT(keysOf(panel.Get("/server/getNewmlkem768")), ElementsAre("seed", "client"));
  EXPECT_THAT(keysOf(panel.Post("/server/getNewEchCert", {{"sni", "example.org"}})),
              ElementsAre("echServerKeys", "echConfigList"));
  EXPECT_EQ(panel.Get("/server/getNewVlessEnc").at("obj").at("auths").as_array().size(), 6);
}

TEST_P(ServerTest, TheAccessLogIsWhereTheCoresConfigurationSays) {
  test::RunningPanel& panel = StartPanel();
  const std::string log = panel.Environment.GetBinFolderPath() + "/access.log";
  ASSERT_TRUE(MakeFolder(panel.Environment.GetBinFolderPath()));
  EXPECT_EQ(panel.Post("/server/xraylogs/10", {}).at("obj"), json::array());

  std::ofstream(core::GetConfigPath(panel.Environment)) << json::object{{"log", {{"access", log}}}};
  std::ofstream(log) << "[in >> direct] email: ann\n[in >> far] email: bob\n";
  const auto emails = [&](const std::string& count, const json::object& form) {
    const json::object answer = panel.Post("/server/xraylogs/" + count, form);
    std::vector<std::string> found;
    for (const json::value& entry : Elements(answer, "obj")) found.emplace_back(FindText(entry, "Email"));
    return found;
  };
  EXPECT_THAT(emails("10", {{"showDirect", "no"}}), ElementsAre("ann", "bob"));
  EXPECT_THAT(emails("10", {{"showDirect", "false"}}), ElementsAre("bob"));
  EXPECT_THAT(emails("10", {{"showProxy", false}}), ElementsAre("ann"));
  EXPECT_THAT(emails("-1", {}), IsEmpty());
}

TEST_ON_BOTH_ENGINES(ServerTest);

}  // namespace
