// A running panel with its Telegram bot, whose admin is Anna:
//
//   class MenuTest : public test::TelegramPanelTest {};
//   TEST_P(MenuTest, ...) {
//     AddInbound("home", {"ben"});
//     Anna.Say("/start");
//     EXPECT_EQ(Anna.Press("🔄 Refresh"), "");
//   }
#pragma once

#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "base/random.h"
#include "standin_telegram/telegram.h"
#include "support/ports.h"
#include "support/standin_core.h"

namespace test {

class TelegramPanelTest : public PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    auto variables = On(GetParam());
    variables["TOLVI_TELEGRAM_API"] = Telegram.Url();
    Core.emplace(variables.at("TOLVI_BIN_FOLDER"));
    Panel = &StartPanel(variables);
    Save({{"tgBotEnable", true}, {"tgBotToken", Telegram.Token}, {"tgBotChatId", std::to_string(Anna.Id)}});
  }

  json::object Succeed(const std::string& path, const json::object& body = {}) const {
    json::object answer = Panel->Post(path, body);
    EXPECT_EQ(answer.at("success"), true) << path << answer;
    return answer;
  }

  void Save(const json::object& settings) const { Succeed("/setting/update", settings); }

  // Adds a VLESS inbound and returns its id. The clients' Telegram ids are given with them.
  std::int64_t AddInbound(const std::string& remark,
                          const std::map<std::string, std::int64_t>& clients = {}) const {
    json::array list;
    for (const auto& [email, user] : clients)
      list.push_back(
          {{"id", NewUuid()}, {"email", email}, {"subId", "sub-" + email}, {"tgId", user}, {"enable", true}});
    const json::object answer =
        Succeed("/inbounds/add", {{"enable", true},
                                  {"remark", remark},
                                  {"port", FreePort()},
                                  {"protocol", "vless"},
                                  {"settings", {{"clients", list}, {"decryption", "none"}}}});
    return answer.at("obj").at("id").to_number<std::int64_t>();
  }

  wiring::Wings& Wings() const { return Panel->Panel->Wings; }

  test::Telegram Telegram;
  Person& Anna = Telegram.Meet(42, "Anna");
  Person& Ben = Telegram.Meet(43, "Ben");
  std::optional<StandinCore> Core;
  RunningPanel* Panel = nullptr;
};

}  // namespace test
