/*
 * Brings up complete panels for tests and clears them away. A RunningPanel opens its storage,
 * writes free web, subscription and core ports into the settings, makes an admin token and then
 * starts, so later calls to Get and Post have both a port and a header to use. PanelTest hands out
 * the variables that choose the engine and owns the panels and the extra databases, which TearDown
 * removes in that order.
 */
#include "app/panel_fixture.h"

#include "base/random.h"
#include "store/schema/init.h"
#include "support/json.h"
#include "support/ports.h"

namespace test {
namespace {

// With a clock the storage is put together here, so that the clock can be passed in, and InitDB
// runs on it before the panel takes it over.
Result<std::unique_ptr<app::Panel>> open(const Environment& environment, const Clock& clock) {
  if (!clock) return app::Panel::Open(environment, {});
  auto storage = std::make_unique<wiring::Storage>(environment, TRY(Codec::FromEnvironment(environment)),
                                                   TRY(store::FindDatabase(environment)), clock);
  TRY(store::InitDB(storage->Database));
  return app::Panel::Open(std::move(storage), {});
}

db::Database server() { return db::Database(db::Postgres(std::getenv("TEST_POSTGRES_DSN"))); }

}  // namespace

// The edited template is stored as the setting, so this has to be called before the start that
// shall use the ports.
void FreeCorePorts(wiring::Storage& storage) {
  json::value config = Json(storage.Settings.GetXrayConfigTemplate().value());
  for (json::value& inbound : Elements(config, "inbounds"))
    if (FindText(inbound, "tag") == "api") inbound.get_object()["port"] = FreePort();
  config.at("metrics").at("listen") = fmt::format("127.0.0.1:{}", FreePort());
  EXPECT_TRUE(storage.Settings.SetString("xrayTemplateConfig", CompactJson(config)));
}

RunningPanel::RunningPanel(std::map<std::string, std::string> variables, const Clock& clock)
    : Environment(std::move(variables)),
      Panel(open(Environment, clock).value()),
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

void RunningPanel::AddAnn(int limitHwid) const {
  const json::object settings{{"clients", json::array()}, {"decryption", "none"}};
  const json::object inbound{
      {"protocol", "vless"}, {"port", FreePort()}, {"enable", true}, {"settings", settings}};
  const json::value id = Post("/inbounds/add", inbound).at("obj").at("id");
  const json::object ann{{"email", "ann"}, {"subId", "key"}, {"limitHwid", limitHwid}};
  EXPECT_EQ(Post("/clients/add", {{"client", ann}, {"inboundIds", json::array{id}}}).at("success"), true);
}

void PanelTest::TearDown() {
  // The panels go first, as they still use the databases. FORCE then ends connections that are
  // left, which would otherwise make the DROP fail.
  panels_.clear();
  for (const std::string& name : databases_)
    EXPECT_TRUE(server().Execute("DROP DATABASE " + name + " (FORCE)"));
  DatabaseTest::TearDown();
}

std::map<std::string, std::string> PanelTest::On(Engine engine) {
  std::map<std::string, std::string> variables = FreshVariables();
  if (engine == Engine::Sqlite) {
    variables.erase("TOLVI_DB_TYPE");
    return variables;
  }
  const std::string& name = databases_.emplace_back("panel_" + RandomLowerText(10));
  EXPECT_TRUE(server().Execute("CREATE DATABASE " + name));
  // A dbname given twice counts with its last value in libpq, so the new name goes to the end of
  // the DSN.
  variables["TOLVI_DB_DSN"] = fmt::format("{} dbname={}", std::getenv("TEST_POSTGRES_DSN"), name);
  return variables;
}

}  // namespace test
