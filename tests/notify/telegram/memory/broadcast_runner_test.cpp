#include "notify/telegram/memory/broadcast_runner.h"

#include "notify/telegram/chat/chat_fixture.h"

namespace {

using namespace notify::telegram;

class BroadcastRunnerTest : public test::TelegramTest {
 protected:
  Broadcast make(const std::string& text) {
    return {.Api = api_,
            .Texts = Texts,
            .Clock = [this] { return Now.load(); },
            .Chat = Me,
            .Card = Api->SendMessage({}, Me, Html("card")).value(),
            .Messages = {Anna.Say(text)},
            .Recipients = {43, 44}};
  }

  const std::shared_ptr<const BotApi> api_ = Connect();
  test::Person& Ben = Telegram.Meet(43, "Ben");
  test::Person& Carl = Telegram.Meet(44, "Carl");
  BroadcastRunner runner_;
};

TEST_F(BroadcastRunnerTest, WhoeverReadsTheSummaryMayStartTheNext) {
  for (test::Person* person : {&Anna, &Ben}) person->Say("hello");
  for (int round = 1; round <= 5; ++round) {
    ASSERT_TRUE(runner_.Start(make(fmt::format("news {}", round)))) << round;
    ASSERT_TRUE(
        Telegram.Until([&] { return !Anna.Read().contains("card") && Anna.Read().contains("finished"); }));
    Anna.WaitFor("Total: 2, sent: 1, failed: 0, skipped: 1");
    Anna.Delete(Anna.Posts().back().Id);
  }
  EXPECT_NE(Ben.Read().find("news 5"), std::string::npos);
}

TEST_F(BroadcastRunnerTest, AChatThatMustWaitLongHoldsUpNobody) {
  for (test::Person* person : {&Anna, &Ben, &Carl}) person->Say("hello");
  Telegram.Flood(std::chrono::hours(1), Ben.Id);
  Broadcast broadcast = make("news");
  broadcast.Recipients.resize(41, Carl.Id);
  ASSERT_TRUE(runner_.Start(std::move(broadcast)));
  Anna.WaitFor("Total: 41, sent: 41, failed: 0, skipped: 0");
  EXPECT_LT(Carl.Posts().at(10).Id, Ben.Posts().back().Id);
}

TEST_F(BroadcastRunnerTest, NobodyIsTriedAgainBeforeTheWaitThatTelegramDemandsIsOver) {
  for (test::Person* person : {&Anna, &Ben}) person->Say("hello");
  Telegram.Flood(std::chrono::seconds(20), Ben.Id);
  Broadcast broadcast = make("news");
  broadcast.Recipients = {Ben.Id};
  ASSERT_TRUE(runner_.Start(std::move(broadcast)));
  Anna.WaitFor("Total: 1, sent: 1, failed: 0, skipped: 0");
  EXPECT_EQ(Telegram.ImpatientCalls(), 0);
}

// Each call takes 100 ms, as to another continent.
TEST_F(BroadcastRunnerTest, ItGoesAsFastAsTelegramTakesItHoweverFarAwayThatIs) {
  for (test::Person* person : {&Anna, &Ben}) person->Say("hello");
  std::atomic<int> open = 0, most = 0;
  BotApi::Sources far = Transport();
  far.Send = [&, send = far.Send](const Context& context, net::Request request) {
    const int now = ++open;
    for (int known = most; known < now && !most.compare_exchange_weak(known, now);) continue;
    context.Sleep(std::chrono::milliseconds(100));
    auto answer = send(context, std::move(request));
    --open;
    return answer;
  };
  Broadcast broadcast = make("news");
  broadcast.Api = BotApi::New({}, {.Token = Telegram.Token}, std::move(far)).value();
  broadcast.Recipients.assign(30, Ben.Id);
  ASSERT_TRUE(runner_.Start(std::move(broadcast)));
  Anna.WaitFor("Total: 30, sent: 30, failed: 0, skipped: 0");
  EXPECT_GT(most, 4);
}

TEST_F(BroadcastRunnerTest, ACancelledBroadcastEndsAWaitAndTakesItsCopiesBack) {
  for (test::Person* person : {&Anna, &Ben, &Carl}) person->Say("hello");
  Broadcast broadcast = make("sale");
  broadcast.Recipients = std::vector<std::int64_t>(1000, Ben.Id);
  ASSERT_TRUE(runner_.Start(std::move(broadcast)));
  Ben.WaitFor("sale");
  EXPECT_FALSE(runner_.Start(make("second")));
  EXPECT_FALSE(runner_.Cancel(Ben.Id));
  EXPECT_TRUE(runner_.Cancel(Me));
  Anna.WaitFor("Broadcast canceled after");
  EXPECT_EQ(Ben.Read(), "> hello\n");
  EXPECT_FALSE(runner_.IsRunning());
}

TEST_F(BroadcastRunnerTest, TheEndOfTheProcessTakesABroadcastBackOrTellsWhatIsLeft) {
  for (test::Person* person : {&Anna, &Ben}) person->Say("hello");
  Broadcast broadcast = make("sale");
  broadcast.Recipients = std::vector<std::int64_t>(1000, Ben.Id);
  ASSERT_TRUE(runner_.Start(broadcast));
  Ben.WaitFor("sale");
  runner_.End(std::chrono::minutes(1));
  EXPECT_EQ(Ben.Read(), "> hello\n");
  EXPECT_FALSE(runner_.Start(make("late")));
  EXPECT_FALSE(runner_.IsRunning());

  BroadcastRunner hurried;
  broadcast.Card = Api->SendMessage({}, Me, Html("card")).value();
  broadcast.Messages = {Anna.Say("another")};
  ASSERT_TRUE(hurried.Start(broadcast));
  ASSERT_TRUE(Telegram.Until([&] { return Ben.Posts().size() > 3; }));
  hurried.End(std::chrono::milliseconds(0));
  Anna.WaitFor("Not taken back, as the panel stopped: ");
}

}  // namespace
