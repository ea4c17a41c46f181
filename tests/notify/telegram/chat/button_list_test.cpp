#include "notify/telegram/chat/button_list.h"

#include "notify/telegram/chat/chat_fixture.h"

namespace {

using namespace notify::telegram;
using ButtonListTest = test::TelegramTest;

TEST_F(ButtonListTest, TelegramTakesAListHoweverLongItsLabels) {
  Anna.Say("/start");
  // Quotes and backslashes take two characters each in JSON, so they fill a message faster than
  // letters.
  for (const std::string& email : {std::string("b"), std::string(30, 'b'), std::string(250, 'b'),
                                   std::string(30, '"'), std::string(30, '\\')}) {
    for (const std::size_t columns : {1, 2}) {
      ButtonList list(columns);
      int count = 0;
      while (list.Add({.Label = email, .Data = "client_get_usage 1000000"})) ++count;
      EXPECT_GE(count, 40) << email;
      ButtonRows rows = list.Rows();
      // Screens put rows of their own below a list, so a full one must leave room for these.
      for (const char* id : {"tgbot.buttons.searchClients", "tgbot.buttons.searchInbounds"})
        rows.push_back({Texts.MakeButton(id, "home")});
      const auto sent = Api->SendMessage({}, Me, Html("Clients"), rows);
      EXPECT_TRUE(sent) << email << sent.error().Text;
    }
  }
}

}  // namespace
