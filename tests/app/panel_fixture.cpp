#include "app/panel_fixture.h"

#include "base/random.h"
#include "support/json.h"
#include "support/ports.h"

namespace test {
namespace {

db::Database server() { return db::Database(db::Postgres(std::getenv("TEST_POSTGRES_DSN"))); }

}  // namespace

void FreeCorePorts(wiring::Storage& storage) {
  json::value config = Json(storage.Settings.GetXrayConfigTemplate().value());
  for (json::value& inbound : Elements(config, "inbounds"))
    if (FindText(inbound, "tag") == "api") inbound.get_object()["port"] = FreePort();
  config.at("metrics").at("listen") = fmt::format("127.0.0.1:{}", FreePort());
  EXPECT_TRUE(storage.Settings.SetString("xrayTemplateConfig", CompactJson(config)));
}

RunningPanel::RunningPanel(std::map<std::string, std::string> variables)
    : Environment(std::move(variables)),
      Panel(app::Panel::Open(Environment, {}).value()),
      Port(static_cast<std::uint16_t>(FreePort())),
      SubPort(static_cast<std::uint16_t>(FreePort())) {
  EXPECT_TRUE(Panel->Wings.Storage.Settings.SetInt("subPort", SubPort));
  EXPECT_TRUE(Panel->Wings.Storage.Settings.SetInt("webPort", Port));
  FreeCorePorts(Panel->Wings.Storage);
  Authorization =
      "Authorization: Bearer " + Panel->Wings.Access.ApiTokens.Create("test", "admin", 0)->Token + "\r\n";
  EXPECT_TRUE(Panel->Start());
}

json::object RunningPanel::Get(const std::string& path) const {
  return Json(Ask(Port, "GET /panel/api" + path, Authorization).Body).as_object();
}

json::object RunningPanel::Post(const std::string& path, const json::object& body) const {
  const std::string headers = Authorization + "Content-Type: application/json\r\n";
  return Json(Ask(Port, "POST /panel/api" + path, headers, CompactJson(body)).Body).as_object();
}

void PanelTest::TearDown() {
  panels_.clear();
  for (const std::string& name : databases_)
    EXPECT_TRUE(server().Execute("DROP DATABASE " + name + " (FORCE)"));
  DatabaseTest::TearDown();
}

RunningPanel& PanelTest::StartWithClient(std::map<std::string, std::string> variables, int devices) {
  RunningPanel& panel = StartPanel(std::move(variables));
  const json::object inbound{{"protocol", "vless"},
                             {"port", FreePort()},
                             {"enable", true},
                             {"settings", {{"clients", json::array()}, {"decryption", "none"}}}};
  EXPECT_EQ(panel.Post("/inbounds/add", inbound)["success"], true);
  const json::object client{{"email", "ann"}, {"subId", "key"}, {"limitHwid", devices}};
  EXPECT_EQ(panel.Post("/clients/add", {{"client", client}, {"inboundIds", json::array{1}}})["success"],
            true);
  return panel;
}

std::map<std::string, std::string> PanelTest::On(Engine engine) {
  std::map<std::string, std::string> variables = FreshVariables();
  if (engine == Engine::Sqlite) {
    variables.erase("TOLVI_DB_TYPE");
    return variables;
  }
  const std::string& name = databases_.emplace_back("panel_" + RandomLowerText(10));
  EXPECT_TRUE(server().Execute("CREATE DATABASE " + name));
  variables["TOLVI_DB_DSN"] = fmt::format("{} dbname={}", std::getenv("TEST_POSTGRES_DSN"), name);
  return variables;
}

}  // namespace test
