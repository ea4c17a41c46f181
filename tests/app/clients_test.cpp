// Clients on a whole panel with its core.
#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "support/ports.h"
#include "support/standin_core.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

class ClientsTest : public test::PanelTest {};

TEST_P(ClientsTest, TheCoreTakesAndDropsThemAtOnce) {
  const auto variables = FreshVariables();
  test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  test::RunningPanel& panel = StartPanel(variables);
  const json::object inbound = panel.Post("/inbounds/add", {{"enable", true},
                                                            {"port", test::FreePort()},
                                                            {"protocol", "vless"},
                                                            {"settings", {{"decryption", "none"}}},
                                                            {"streamSettings", {{"network", "tcp"}}}});
  ASSERT_EQ(inbound.at("success"), true) << inbound;
  const std::string tag(inbound.at("obj").at("tag").as_string());
  const json::array ids{inbound.at("obj").at("id")};
  const auto post = [&](const char* path, const json::object& body) {
    const json::object answer = panel.Post(path, body);
    EXPECT_EQ(answer.at("success"), true) << path << answer;
    return core.Calls();
  };

  core.Calls();
  EXPECT_THAT(post("/clients/add", {{"client", {{"email", "ann"}}}, {"inboundIds", ids}}),
              ElementsAre(StartsWith("AddUser " + tag + " ann")));
  EXPECT_THAT(post("/clients/update/ann", {{"email", "anna"}, {"enable", true}}),
              ElementsAre("RemoveUser " + tag + " ann", StartsWith("AddUser " + tag + " anna")));
  panel.Panel->Wings.Core.Xray.ApplyPendingRestart();
  EXPECT_THAT(core.Calls(), IsEmpty());

  const std::vector<int> before = core.Running();
  EXPECT_THAT(post("/clients/bulkDisable", {{"emails", {"anna"}}}),
              ElementsAre("RemoveUser " + tag + " anna"));
  panel.Panel->Wings.Core.Xray.ApplyPendingRestart();
  EXPECT_NE(core.Running(), before) << "connections of the client run on";
  core.Calls();
  EXPECT_THAT(post("/clients/bulkEnable", {{"emails", {"anna"}}}),
              ElementsAre(StartsWith("AddUser " + tag + " anna")));
  EXPECT_THAT(post("/clients/del/anna", {}), ElementsAre("RemoveUser " + tag + " anna"));
}

TEST_ON_BOTH_ENGINES(ClientsTest);

}  // namespace
