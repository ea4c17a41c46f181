/*
 * Sends a test line to the admin chats with TryAdminChats and checks that a single failure makes
 * the whole attempt fail.
 */
#include "notify/telegram/chat/trial.h"

#include "notify/telegram/chat/chat_fixture.h"

namespace {

using namespace notify::telegram;
using namespace std::chrono_literals;
using TrialTest = test::TelegramTest;

TEST_F(TrialTest, FailsUnlessEachAdminGetsTheLine) {
  Anna.Say("/start");
  const test::Person& ben = Telegram.Meet(43, "Ben");  // never started the bot
  const auto tryOut = [&](const char* admins) {
    const auto sent = TryAdminChats({}, *Api, ParseAdminChats(admins).value(), Html("It works"));
    return sent ? "" : sent.error().Text;
  };
  EXPECT_EQ(tryOut("42"), "");
  EXPECT_EQ(tryOut(""), "no admin chat ID is set");
  // Ben fails too, but the first failure is the one reported. Anna comes last and still gets her
  // second line.
  EXPECT_EQ(tryOut("99, 43, 42"), "chat 99: Bad Request: chat not found");
  EXPECT_EQ(Anna.Read(), "> /start\nIt works\nIt works\n");
  EXPECT_EQ(ben.Read(), "");

  // Nobody waits for a flood to end.
  Telegram.Flood(1h);
  const Context request;
  // Cancelled beforehand, so the call must fail at once and not sit out the hour.
  request.Cancel();
  EXPECT_FALSE(TryAdminChats(request, *Api, ParseAdminChats("42").value(), Html("late")));
}

}  // namespace
