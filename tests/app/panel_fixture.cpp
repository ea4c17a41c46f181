#include "app/panel_fixture.h"

#include "support/json.h"
#include "support/ports.h"

namespace test {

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

}  // namespace test
