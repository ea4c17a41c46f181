// What the Telegram bot says by itself, and what admins send through it to all clients.
#include "app/telegram_fixture.h"
#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "notify/telegram/reports/ended_clients.h"
#include "notify/telegram/reports/reports.h"
#include "store/directory/rows.h"
#include "wiring/bot_fixture.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class TelegramNewsTest : public test::TelegramPanelTest {
 protected:
  // Makes people who have started the bot and own a client each.
  std::vector<test::Person*> meetMany(int count) {
    std::vector<test::Person*> people;
    std::map<std::string, std::int64_t> clients;
    for (int i = 0; i < count; ++i) {
      people.push_back(&Telegram.Meet(100 + i, fmt::format("P{}", i)));
      people.back()->Say("/id");
      clients[fmt::format("p{}", i)] = people.back()->Id;
    }
    AddInbound("many", clients);
    return people;
  }

  void broadcast(const std::string& text) {
    Anna.Say("/broadcast");
    Anna.WaitFor("Send the message for all clients");
    Anna.Say(text);
    EXPECT_EQ(Anna.Press("📨 Send"), "✅ Broadcast started.");
  }

  void awaitCore() const {
    const Context patience = Context().WithTimeout(std::chrono::seconds(30));
    while (!Wings().Core.Xray.GetHealth().Serves) ASSERT_TRUE(patience.Sleep(std::chrono::milliseconds(1)));
  }

  void crash() {
    Core->WaitFor("started");
    awaitCore();
    Core->Kill();
  }

  bool hasFlooded_ = false;

  bool nobodyHas(const std::vector<test::Person*>& people, const std::string& text) const {
    return Telegram.Until([&] {
      return std::ranges::none_of(people,
                                  [&](test::Person* person) { return person->Read().contains(text); });
    });
  }
};

TEST_P(TelegramNewsTest, ABroadcastReachesEveryoneOnce) {
  test::Person& Carl = Telegram.Meet(44, "Carl");  // never starts the bot
  AddInbound("home", {{"ben", Ben.Id}, {"carl", Carl.Id}, {"anna", Anna.Id}, {"nobody", 0}});
  AddInbound("away", {{"ben-phone", Ben.Id}});
  Ben.Say("/id");

  Anna.Say("/broadcast");
  Anna.WaitFor("Send the message for all clients");
  Anna.Press("❌ Cancel");
  Anna.Say("/broadcast");
  Anna.WaitFor("Send the message for all clients");
  Anna.Say("one");  // apps cut long texts, and send a text with an album before it
  for (const char* part : {"two", "three"}) Anna.Say(part, "album");
  Anna.WaitFor("Recipients: 2");
  Anna.Say("four");
  ASSERT_TRUE(Telegram.Until([&] {
    const std::string chat = Anna.Read();
    return chat.find("Recipients: 2") != chat.npos && chat.find("Recipients: 2") > chat.find("> four");
  }));
  EXPECT_EQ(Anna.SendPress("broadcast_confirm made-up").empty(), false);
  EXPECT_EQ(Anna.Press("📨 Send"), "✅ Broadcast started.");
  Anna.WaitFor("Total: 2, sent: 1, failed: 0, skipped: 1");
  EXPECT_THAT(Anna.Read(), HasSubstr("Never started the bot or blocked it: 1"));
  EXPECT_TRUE(nobodyHas({&Anna}, "> one"));
  EXPECT_THAT(Ben.Read(), HasSubstr("one\n[🙈 Hide]\ntwo\n[🙈 Hide]\nthree\n[🙈 Hide]\nfour\n[🙈 Hide]\n"));
  Ben.Press("🙈 Hide");
  ASSERT_TRUE(nobodyHas({&Ben}, "four"));
  // The press on "Cancel" and the next command may both delete the question.
  EXPECT_THAT(Telegram.Refusals(), testing::Each(testing::AnyOf(HasSubstr("bot can't initiate conversation"),
                                                                HasSubstr("message to delete not found"))));
}

TEST_P(TelegramNewsTest, ABroadcastSurvivesOtherSettingsAndARestartAndIsTakenBackWithItsBot) {
  const auto people = meetMany(40);
  broadcast("Sale!");
  people[0]->WaitFor("Sale!");
  Save({{"tgCpu", 70}, {"tgLang", "de-DE"}});
  ASSERT_TRUE(Panel->Panel->Restart());
  people[39]->WaitFor("Sale!");
  Save({{"tgLang", "en-US"}});
  Anna.WaitFor("Total: 40, sent: 40, failed: 0, skipped: 0");
  Anna.Press("🙈 Hide");

  broadcast("Sale!!");
  people[0]->WaitFor("Sale!!");
  EXPECT_EQ(Anna.Press("❌ Cancel"), "⏳ Canceling the broadcast…");
  Anna.WaitFor("Broadcast canceled after");
  Anna.Press("🙈 Hide");
  EXPECT_TRUE(nobodyHas(people, "Sale!!"));

  broadcast("Party!");
  people[0]->WaitFor("Party!");
  Save({{"tgBotEnable", false}});
  EXPECT_TRUE(nobodyHas(people, "Party!"));
  Anna.WaitFor("Broadcast canceled after");
  Save({{"tgBotEnable", true}});

  broadcast("News!");
  Telegram.Flood(std::chrono::seconds(1));
  people[39]->WaitFor("News!");
  Anna.WaitFor("Total: 40, sent: 40, failed: 0, skipped: 0");
  EXPECT_LT(Telegram.ImpatientCalls(), 8);  // those that were under way
}

TEST_P(TelegramNewsTest, AClientHearsOnceThatHeHasEndedAndWhy) {
  AddInbound("home", {{"ben", Ben.Id}, {"carl", 44}});
  Ben.Say("/id");
  Ben.WaitFor("Your ID");
  db::Database& database = Wings().Storage.Database;
  notify::telegram::EndedClients ended;
  EXPECT_TRUE(ended.News(database).empty());
  ASSERT_TRUE(database.Execute("UPDATE client_traffics SET total = ?, up = ?", 5, 5));
  Wings().Traffic.Charge.EnforceLimits();
  const auto news = ended.News(database);
  EXPECT_EQ(news.size(), 2);
  EXPECT_TRUE(ended.News(database).empty());
  const test::Bot bot(Wings(), test::QuickTransport(Telegram, Wings()));
  notify::telegram::TellEnded(bot.Tools.News, {}, news);
  Ben.WaitFor("⛔ Your traffic is used up");
}

TEST_P(TelegramNewsTest, AnInviteBindsAClientToItsFirstReader) {
  AddInbound("home", {{"ben", 0}});
  const std::string invite = "/start " + Base64Encode("sub-ben", Base64::UrlUnpadded);
  Ben.Say(invite);
  Ben.WaitFor("✅ Your Telegram account is linked to: ben");
  EXPECT_EQ(store::GetRecordByEmail(Wings().Storage.Database, "ben")->TgID, Ben.Id);

  test::Person& Eve = Telegram.Meet(45, "<Eve>");
  Eve.Say(invite);
  for (const char* guess : {"c3ViLWJlbg==", "+", "c3ViLWFubmE", "x"})
    Eve.Say(fmt::format("/start {}", guess));
  ASSERT_TRUE(
      Telegram.Until([&] { return Telegram.Calls("sendMessage") > 0 && !Eve.Read().contains("> /start"); }));
  Eve.Say(invite);
  Eve.WaitFor("Too many invite attempts");
  Anna.Say("/id");
  EXPECT_THAT(Eve.Read(), Not(HasSubstr("linked")));
  EXPECT_EQ(store::GetRecordByEmail(Wings().Storage.Database, "ben")->TgID, Ben.Id);
}

TEST_P(TelegramNewsTest, EventsThatRepeatChangeOneMessage) {
  Anna.Say("/id");
  Anna.WaitFor("Your ID");
  Save({{"tgEnabledEvents", "xray.crash"}});
  crash();
  Anna.WaitFor("Xray CRASHED");
  crash();
  Anna.WaitFor("repeated 2×");
  Anna.Press("🙈 Hide");
  crash();
  Anna.WaitFor("Xray CRASHED");
  EXPECT_THAT(Anna.Read(), Not(HasSubstr("repeated")));
}

TEST_P(TelegramNewsTest, AnAdminWhomTelegramMakesWaitHoldsUpNoOther) {
  for (test::Person* person : {&Anna, &Ben}) {
    person->Say("/id");
    person->WaitFor("Your ID");
  }
  Save({{"tgBotChatId", "42, 43"}, {"tgEnabledEvents", "xray.crash"}});
  Succeed("/setting/testTgBot");  // waits for the bot with these settings
  Telegram.Flood(std::chrono::hours(1), Anna.Id);
  crash();
  Ben.WaitFor("Xray CRASHED");
  for (int i = 0; i < 12; ++i) Anna.Say("/status");
  Ben.Say("/start");
  Ben.WaitFor("Inbounds: 0");
}

TEST_P(TelegramNewsTest, TheScheduleBringsReportWarningsAndBackup) {
  AddInbound("home", {{"ben", Ben.Id}, {"anna", Anna.Id}, {"off", Ben.Id}});
  for (const char* email : {"ben", "anna"})
    ASSERT_TRUE(Wings().Changes.Directory.SetClientQuotaByEmail(email, 1));
  ASSERT_TRUE(Wings().Changes.Directory.SetClientEnableByEmail("off", false));
  Anna.Say("/id");
  Ben.Say("/id");
  Save({{"trafficDiff", 2}, {"tgRunTime", "@every 2s"}, {"tgBotBackup", true}});  // counts at once
  Anna.WaitFor("Scheduled Reports: @every 2s");
  Ben.WaitFor("Deplete Soon: 1");
  EXPECT_THAT(Ben.Read(), HasSubstr("Disabled: 1"));
  EXPECT_THAT(Ben.Read(), HasSubstr("Email: ben"));
  Anna.WaitFor("(config.json)");
  EXPECT_THAT(Anna.Read(), HasSubstr("Backup Time"));
}

// Beside the admin, 400 clients. Telegram takes 30 messages a second, and once makes the bot wait for 40 s.
TEST_P(TelegramNewsTest, AllWhoRunOutInOneNightHearOfIt) {
  Save({{"tgBotEnable", false}, {"trafficDiff", 1}});
  const auto people = meetMany(400);
  Anna.Say("/id");
  ASSERT_TRUE(Wings().Storage.Database.Execute("UPDATE client_traffics SET total = ?, up = ?", 5, 4));
  auto transport = test::QuickTransport(Telegram, Wings());
  transport.Send = [&, send = transport.Send](const Context& context, net::Request request) {
    if (people[100]->Posts().size() > 1 && !std::exchange(hasFlooded_, true))
      Telegram.Flood(std::chrono::seconds(40));
    return send(context, std::move(request));
  };
  test::Bot bot(Wings(), std::move(transport));
  awaitCore();
  notify::telegram::SendScheduledReport(bot.Tools.News);
  EXPECT_TRUE(hasFlooded_);
  for (test::Person* person : people) EXPECT_THAT(person->Read(), HasSubstr("Deplete Soon: 1"));
  EXPECT_THAT(Anna.Read(), HasSubstr("Date&Time"));
  EXPECT_LE(Telegram.ImpatientCalls(), 1);  // the next chat tells whether the whole bot must wait
}

TEST_P(TelegramNewsTest, AChatThatMustWaitLongHoldsUpNobodysReport) {
  Save({{"tgBotEnable", false}, {"trafficDiff", 1}});
  const auto people = meetMany(2);
  Anna.Say("/id");
  ASSERT_TRUE(Wings().Storage.Database.Execute("UPDATE client_traffics SET total = ?, up = ?", 5, 4));
  auto transport = test::QuickTransport(Telegram, Wings());
  bool isLast = false;
  transport.Pause = [&](const Context&, std::chrono::milliseconds time) {
    if (time > std::chrono::minutes(1))
      isLast =
          std::ranges::all_of(people, [](const auto* person) { return person->Read().contains("Deplete"); });
    Telegram.Skip(time);
    return true;
  };
  test::Bot bot(Wings(), std::move(transport));
  awaitCore();
  Telegram.Flood(std::chrono::hours(1), Anna.Id);
  notify::telegram::SendScheduledReport(bot.Tools.News);
  EXPECT_TRUE(isLast);
  EXPECT_THAT(Anna.Read(), HasSubstr("Date&Time"));
}

TEST_P(TelegramNewsTest, ARestartDuringTheReportLeavesNoAdminWithoutIt) {
  for (test::Person* person : {&Anna, &Ben}) {
    person->Say("/id");
    person->WaitFor("Your ID");
  }
  Save({{"tgBotChatId", "42, 43"}, {"tgRunTime", "@every 1s"}});
  Telegram.Flood(std::chrono::hours(1), Anna.Id);
  const int before = Telegram.Calls("sendMessage");
  ASSERT_TRUE(Panel->Panel->Restart());
  ASSERT_TRUE(Telegram.Until([&] { return Telegram.Calls("sendMessage") > before; }));
  Save({{"tgRunTime", ""}});  // no further report for a day
  Telegram.Flood(std::chrono::seconds(0), Anna.Id);
  ASSERT_TRUE(Panel->Panel->Restart());
  Anna.WaitFor("Date&Time");
  Ben.WaitFor("Date&Time");
}

TEST_P(TelegramNewsTest, AReportThatFellIntoARestartComesOnceAfterwards) {
  for (test::Person* person : {&Anna, &Ben}) {
    person->Say("/id");
    person->WaitFor("Your ID");
  }
  Save({{"tgBotChatId", "42, 43"}});
  const auto count = [](const test::Person& person) {
    const std::string chat = person.Read();
    int reports = 0;
    for (std::size_t i = 0; (i = chat.find("Date&Time", i)) != chat.npos; ++i) ++reports;
    return reports;
  };
  const auto restart = [&](UnixMs lastReport, const std::string& parts) {
    Panel->Panel.reset();
    ASSERT_TRUE(WriteFile(Panel->Environment.GetDBFolderPath() + "/telegram-report",
                          std::to_string(lastReport) + "\n" + parts));
    Panel->Panel = app::Panel::Open(Panel->Environment, {}).value();
    ASSERT_TRUE(Panel->Panel->Start());
  };
  constexpr UnixMs day = 86'400'000;
  restart(SystemClock() - 5 * day, "");
  EXPECT_TRUE(Telegram.Until([&] { return count(Anna) == 1 && count(Ben) == 1; }));

  // The panel was killed between the two.
  restart(SystemClock(), "+chat 42\n+chat 43\n-chat 42\n");
  EXPECT_TRUE(Telegram.Until([&] { return count(Ben) == 2; }));
  EXPECT_EQ(count(Anna), 1);
}

TEST_ON_BOTH_ENGINES(TelegramNewsTest);

}  // namespace
