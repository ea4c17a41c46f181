// Clients on a whole panel with its core.
#include <gmock/gmock.h>

#include "api/frame/route.h"
#include "api/routes/tables.h"
#include "app/panel_fixture.h"
#include "base/logging/logger.h"
#include "support/json.h"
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
  EXPECT_THAT(post("/clients/update/ann", {{"email", "anna"}, {"enable", true}}), IsEmpty())
      << "the core goes on calling her ann";
  panel.Panel->Wings.Core.Xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_THAT(core.Calls(), IsEmpty());

  const std::vector<int> before = core.Running();
  EXPECT_THAT(post("/clients/bulkDisable", {{"emails", {"anna"}}}),
              ElementsAre("RemoveUser " + tag + " ann"));
  panel.Panel->Wings.Core.Xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_EQ(core.Running(), before) << "nobody else is to notice";
  core.Calls();
  EXPECT_THAT(post("/clients/bulkEnable", {{"emails", {"anna"}}}),
              ElementsAre(StartsWith("AddUser " + tag + " ann ")));
  EXPECT_THAT(post("/clients/del/anna", {}), ElementsAre("RemoveUser " + tag + " ann"));
}

TEST_P(ClientsTest, ABulkChangeIsOneLineOfTheLog) {
  test::RunningPanel& panel = StartPanel();
  const json::object inbound = panel.Post("/inbounds/add", {{"enable", true},
                                                            {"port", test::FreePort()},
                                                            {"protocol", "vless"},
                                                            {"settings", {{"decryption", "none"}}}});
  json::array clients;
  for (const char* email : {"crowd1", "crowd2", "crowd3"})
    clients.push_back(
        {{"client", {{"email", email}}}, {"inboundIds", json::array{inbound.at("obj").at("id")}}});
  logger::Debug("from here on");
  ASSERT_EQ(panel.Post("/clients/import", {{"data", CompactJson(clients)}}).at("success"), true);

  std::vector<std::string> lines;
  for (const std::string& line : logger::GetLogs(100, "debug")) {
    if (line.contains("from here on")) break;
    if (line.contains("client")) lines.push_back(line);
  }
  EXPECT_THAT(lines,
              ElementsAre(testing::HasSubstr("adding client crowd1 and 2 more in the core failed for 3")));
}

TEST_P(ClientsTest, TheExamplesOfTheApiWork) {
  test::RunningPanel& panel = StartPanel();
  const json::value description = api::DescribeApi(api::AllTables(), "/");
  const auto bodyOf = [&](const std::string& path) {
    return description.at("paths")
        .at("/panel/api" + path)
        .at_pointer("/post/requestBody/content/application~1json");
  };
  const std::string headers = panel.Authorization + "Content-Type: application/json\r\n";
  const std::pair<std::string, std::string> calls[] = {{"/inbounds/add", ""},
                                                       {"/inbounds/update/{id}", "1"},
                                                       {"/clients/add", ""},
                                                       {"/clients/update/{email}", "anna"},
                                                       {"/clients/bulkCreate", ""}};
  for (const auto& [path, parameter] : calls) {
    const json::value body = bodyOf(path);
    const std::string line = "POST /panel/api" + path.substr(0, path.find('{')) + parameter;
    const json::value answer =
        test::Json(test::Ask(panel.Port, line, headers, CompactJson(body.at("example"))).Body);
    EXPECT_EQ(answer.at("success"), true) << path << answer;
  }
  EXPECT_EQ(panel.Get("/clients/list").at("obj").as_array().size(), 2);
}

TEST_ON_BOTH_ENGINES(ClientsTest);

}  // namespace
