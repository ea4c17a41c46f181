// The Telegram bot of a whole panel: its life, and each of its buttons.
#include "standin_telegram/telegram.h"

#include <semaphore>

#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "base/json/json_members.h"
#include "db/record.h"
#include "net/own_hosts.h"
#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/frame/actions.h"
#include "notify/telegram/handlers.h"
#include "notify/telegram/reports/reports.h"
#include "store/directory/rows.h"
#include "store/traffic/rows.h"
#include "support/ports.h"
#include "support/small_server.h"
#include "support/warnings.h"
#include "wiring/bot_fixture.h"

namespace {

using namespace std::chrono_literals;
using namespace notify::telegram;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class TelegramBotTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    auto variables = On(GetParam());
    variables["TOLVI_TELEGRAM_API"] = telegram.Url();
    panel = &StartPanel(variables);
  }

  json::object Succeed(const std::string& path, const json::object& body = {}) const {
    json::object answer = panel->Post(path, body);
    EXPECT_EQ(answer.at("success"), true) << path << answer;
    return answer;
  }
  std::string Update(const json::object& settings) const {
    return std::string(panel->Post("/setting/update", settings).at("msg").as_string());
  }
  void TurnOn() const {
    Succeed("/setting/update",
            {{"tgBotEnable", true}, {"tgBotToken", telegram.Token}, {"tgBotChatId", "42"}});
  }
  std::string Test() const {
    return std::string(panel->Post("/setting/testTgBot", {}).at("msg").as_string());
  }

  BotApi::Sources Transport() { return test::QuickTransport(telegram, panel->Panel->Wings); }

  void AddClients(const std::vector<std::string>& emails, std::int64_t telegramId) const {
    json::array clients;
    for (const std::string& email : emails)
      clients.push_back({{"id", fmt::format("b2c5a4f0-5a8b-4f4c-9d7e-{:012x}", ++made)},
                         {"email", email},
                         {"subId", fmt::format("sub{}", made)},
                         {"tgId", telegramId},
                         {"enable", true}});
    Succeed("/inbounds/add", {{"enable", true},
                              {"remark", "<home> & \"away\""},
                              {"port", test::FreePort()},
                              {"protocol", "vless"},
                              {"settings", {{"clients", clients}, {"decryption", "none"}}},
                              {"streamSettings", {{"network", "tcp"}, {"security", "none"}}}});
  }

  std::int64_t idOf(const std::string& email) const {
    return store::GetClientTrafficByEmail(panel->Panel->Wings.Storage.Database, email, 0).value()->Id;
  }

  // For which a button made now would change the client.
  std::string stateOf(const test::Bot& bot, std::int64_t client) const {
    const auto found =
        FindClient(panel->Panel->Wings.Storage.Database, {.User = 42, .Level = Level::Admin}, client);
    return bot.Tools.Handlers.Cards.Of(found->AsSubject());
  }

  test::Telegram telegram;
  test::Person& anna = telegram.Meet(42, "Anna");  // the admin
  test::Person& ben = telegram.Meet(43, "Ben");  // a client
  test::Person& carl = telegram.Meet(44, "Carl");  // a guest
  test::RunningPanel* panel = nullptr;
  mutable int made = 0;
};

// ---- its life

TEST_P(TelegramBotTest, FollowsTheSettings) {
  EXPECT_EQ(Test(), "Telegram bot is not enabled (telegram bot disabled)");
  // Copying a token easily takes along a blank.
  Succeed("/setting/update",
          {{"tgBotEnable", true}, {"tgBotToken", telegram.Token + " "}, {"tgBotChatId", "42"}});
  anna.Say("/start");
  anna.WaitFor("Inbounds: 0");
  EXPECT_EQ(Test(), "Test message sent to Telegram");
  anna.WaitFor("Test message sent to Telegram");
  const json::value can = Succeed("/setting/tgBotCapabilities").at("obj");
  EXPECT_EQ(CompactJson(can),
            R"({"inlineEnabled":true,"groupPrivacy":true,"username":"PanelTestBot","running":true})");

  // What the page sends with any save keeps the bot, which would forget what it is doing.
  const int starts = telegram.Calls("setMyCommands");
  Succeed("/setting/update", {{"pageSize", 50}, {"tgBotToken", ""}});
  Succeed("/setting/update", {{"tgLang", "de-DE"}});
  EXPECT_TRUE(telegram.Until([&] { return telegram.Calls("setMyCommands") == starts + 1; }));
  Succeed("/setting/update", {{"timeLocation", "Asia/Tehran"}});  // in which it tells moments
  EXPECT_TRUE(telegram.Until([&] { return telegram.Calls("setMyCommands") == starts + 2; }));
  anna.Say("/id");
  anna.WaitFor("42");

  // One mistyped admin would turn it off for all.
  EXPECT_THAT(Update({{"tgBotChatId", "42, @ben"}}), HasSubstr("\"@ben\" is no number"));
  EXPECT_EQ(Test(), "Test message sent to Telegram");
  Succeed("/setting/update", {{"tgBotEnable", false}});
  Succeed("/setting/update", {{"tgBotEnable", true}});
  EXPECT_EQ(Test(), "Test message sent to Telegram");
  EXPECT_THAT(telegram.Refusals(), IsEmpty());

  const auto other = BotApi::New({}, {.Token = telegram.Token}, Transport()).value();
  EXPECT_TRUE(telegram.Until([&] {
    (void)other->GetUpdates({}, 0, 0s);
    return Test().contains("terminated by other getUpdates request");
  }));
  telegram.SetWebhook("https://bot.example/hook");
  EXPECT_THAT(Test(), HasSubstr("a webhook is set for this bot"));
}

TEST_P(TelegramBotTest, PressesThatWaitDuringAChangeOfTheSettingsAreCarriedOut) {
  TurnOn();
  anna.Say("/start");
  anna.WaitFor("Inbounds: 0");
  ASSERT_TRUE(telegram.Until([&] { return telegram.Calls("deleteMessage") > 0; }));  // the command is done
  telegram.Flood(3s);
  std::vector<std::string> queries;
  for (int i = 0; i < 5; ++i) queries.push_back(anna.SendPress("pg:none"));
  ASSERT_TRUE(telegram.Until([&] { return telegram.Calls("answerCallbackQuery") >= 3; }));
  Succeed("/setting/update", {{"tgLang", "de-DE"}});
  EXPECT_TRUE(telegram.Until([&] { return telegram.AnswerTo(queries[3]) && telegram.AnswerTo(queries[4]); }));
}

TEST_P(TelegramBotTest, ASilentTelegramHoldsUpNothingAndTheBotComesBack) {
  test::NewWarnings();
  std::counting_semaphore<> reached(0);
  const test::SmallServer silent([&](test::Peer& peer) {
    reached.release();
    peer.Read(1 << 20);
  });
  const std::string silentProxy = fmt::format("http://127.0.0.1:{}", silent.Port());
  const auto begin = std::chrono::steady_clock::now();
  TurnOn();
  Succeed("/setting/update", {{"tgBotProxy", silentProxy}});
  EXPECT_TRUE(reached.try_acquire_for(20s));
  telegram.Garble("<html>nonsense</html>", 1'000'000);
  Succeed("/setting/update", {{"tgBotProxy", ""}});
  test::WaitForWarning("telegram: can't receive updates");
  Succeed("/setting/update", {{"tgBotProxy", silentProxy}});
  ASSERT_TRUE(panel->Panel->Restart());
  Succeed("/setting/update", {{"tgBotProxy", ""}});
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 15s);  // one call may take half a minute

  telegram.Garble("", 0);
  anna.Say("/start");
  anna.WaitFor("Inbounds: 0");
  const std::string warnings = testing::PrintToString(test::NewWarnings());
  EXPECT_THAT(warnings, HasSubstr("telegram: can't receive updates"));
  EXPECT_THAT(warnings, Not(HasSubstr(telegram.Token)));
}

// ---- its buttons

std::string withoutDigits(std::string text) {
  std::erase_if(text, [](char c) { return c >= '0' && c <= '9'; });
  return text;
}

std::string firstLines(const std::string& text) {
  const auto first = text.find('\n');
  return text.substr(0, first == text.npos ? first : text.find('\n', first + 1));
}

// The buttons that a person can reach, each pressed once. Those of a list of numbers count as one. Each must
// have an action that the person may use.
class Walk {
 public:
  Walk(test::Bot& bot, test::Telegram& telegram, test::Person& person, Level level)
      : bot_(bot), telegram_(telegram), person_(person), level_(level) {}

  // Returns how many buttons were pressed, beginning with those that the person sees now.
  std::size_t Run() {
    look();
    for (std::size_t i = 0; i < found_.size(); ++i) {
      const auto [label, data] = found_[i];
      EXPECT_TRUE(ChooseAction(actions_, data, level_).Chosen)
          << "no action for " << label << " with " << data;
      const std::string query = person_.SendPress(data);
      bot_.Work();
      EXPECT_TRUE(telegram_.AnswerTo(query)) << "no answer to " << label << " with " << data;
      look();
    }
    return found_.size();
  }

 private:
  void look() {
    for (const test::TelegramPost& post : person_.Posts()) {
      std::string place = firstLines(post.Content.Text);
      for (const auto& row : post.Keyboard.Buttons)
        for (const test::TelegramButton& button : row) place += "|" + withoutDigits(button.Label);
      for (const auto& row : post.Keyboard.Buttons)
        for (const test::TelegramButton& button : row) {
          // All steps of the wizard show its buttons, which would make ever more clients.
          const bool isStep = button.Data.starts_with("add_client");
          const std::string name =
              isStep ? withoutDigits(button.Data) : place + "\n" + withoutDigits(button.Label);
          if (!button.Search && known_.insert(name).second) found_.emplace_back(button.Label, button.Data);
        }
    }
  }

  test::Bot& bot_;
  test::Telegram& telegram_;
  test::Person& person_;
  const Level level_;
  const std::vector<Action> actions_ = AllActions(bot_.Tools);
  std::set<std::string> known_;
  std::vector<std::pair<std::string, std::string>> found_;
};

TEST_P(TelegramBotTest, TelegramTakesWhateverAButtonShowsAndEachPressIsAnswered) {
  const std::vector<std::string> names = {"<b>&\"", "علی رضایی", std::string(250, 'x')};
  AddClients(names, 43);
  test::Bot bot(panel->Panel->Wings, Transport());
  for (test::Person* person : {&anna, &ben, &carl}) person->Say("/start");
  bot.Work();
  EXPECT_GT(Walk(bot, telegram, anna, Level::Admin).Run(), 25u);
  EXPECT_GT(Walk(bot, telegram, ben, Level::Client).Run(), 8u);
  EXPECT_EQ(Walk(bot, telegram, carl, Level::Guest).Run(), 1u);  // to hide the answer
  EXPECT_THAT(carl.Posts(), IsEmpty());
  for (const std::string& name : names) {
    ShowClient(bot.Tools.Handlers, {anna.Id, Patience::Admin}, name);
    EXPECT_GT(Walk(bot, telegram, anna, Level::Admin).Run(), 50u) << name;
  }
  std::vector<std::string> refusals = telegram.Refusals();
  std::erase_if(refusals, [](const std::string& text) { return text.contains("message is not modified"); });
  EXPECT_THAT(refusals, IsEmpty());
}

TEST_P(TelegramBotTest, TheHelpNamesEachCommand) {
  test::Bot bot(panel->Panel->Wings, Transport());
  const Texts& texts = bot.Tools.Handlers.Texts;
  for (const auto& command : AllCommands(bot.Tools)) {
    const auto isNamed = HasSubstr(fmt::format("/{}", command.Name));
    EXPECT_THAT(texts.Plain("tgbot.commands.helpAdminCommands"), isNamed);
    if (command.Least == Level::Admin) continue;
    EXPECT_THAT(texts.Plain("tgbot.commands.helpClientCommands"), isNamed);
  }
}

TEST_P(TelegramBotTest, NoButtonIsTakenForAnother) {
  test::Bot bot(panel->Panel->Wings, Transport());
  std::set<std::pair<std::string_view, bool>> known;
  for (const Action& action : AllActions(bot.Tools))
    EXPECT_TRUE(known.emplace(action.Code, action.NamesClient || action.HasArguments).second) << action.Code;
}

TEST_P(TelegramBotTest, AScreenOutlivesTheProcess) {
  anna.Say("/start");
  {
    test::Bot bot(panel->Panel->Wings, Transport());
    bot.Work();
    bot.Work();  // confirms the first
  }
  anna.SendPress("cat:traffic");
  test::Bot(panel->Panel->Wings, Transport()).Work();
  EXPECT_EQ(anna.Posts().size(), 1u);
  EXPECT_THAT(anna.Read(), HasSubstr("⚠️ Deplete Soon"));
}

TEST_P(TelegramBotTest, AButtonMadeUpByHandGivesNobodyMoreThanHisOwn) {
  AddClients({"anna"}, 42);
  AddClients({"ben"}, 43);
  test::Bot bot(panel->Panel->Wings, Transport());
  db::Database& database = panel->Panel->Wings.Storage.Database;
  const auto state = [&] {
    const auto rows =
        database
            .Query<std::string, bool, std::int64_t, std::int64_t, std::int64_t, std::int64_t>(
                "SELECT email, enable, total_gb, expiry_time, limit_ip, tg_id FROM clients ORDER BY email")
            .value();
    std::string text;
    for (const auto& [email, enable, total, expiry, limit, user] : rows)
      text += fmt::format("{} {} {} {} {} {}\n", email, enable, total, expiry, limit, user);
    return text;
  };
  const std::string before = state();
  const std::string annas = " " + ClientWord(idOf("anna")), bens = " " + ClientWord(idOf("ben"));
  const std::string upToDate = " #" + stateOf(bot, idOf("ben"));
  for (test::Person* person : {&ben, &carl}) {
    person->Say("/start");
    bot.Work();
    for (const Action& action : AllActions(bot.Tools))
      for (const std::string& rest : {std::string(), annas, annas + " 5", bens + " 5" + upToDate}) {
        person->SendPress(std::string(action.Code) + rest);
        bot.Work();
      }
    EXPECT_THAT(person->Read(), Not(HasSubstr("anna")));
    for (const test::TelegramPost& post : person->Posts())
      EXPECT_FALSE(post.Document) << "files, such as backups, are for admins";
  }
  EXPECT_EQ(state(), before);
}

// ---- what they do

TEST_P(TelegramBotTest, AdminsChangeAClient) {
  AddClients({"ben"}, 0);
  test::Bot bot(panel->Panel->Wings, Transport());
  const auto state = [&] {
    const ClientRecord client = store::GetRecordByEmail(panel->Panel->Wings.Storage.Database, "ben").value();
    return fmt::format("{} IPs, {} GB, {} days, {}, user {}", client.LimitIP, client.TotalGB >> 30,
                       client.ExpiryTime / 86'400'000, client.Enable ? "on" : "off", client.TgID);
  };
  const std::int64_t id = idOf("ben");
  const auto press = [&](const std::string& code, const std::string& numbers = "") {
    const std::string query =
        anna.SendPress(fmt::format("{} {}{} #{}", code, ClientWord(id), numbers, stateOf(bot, id)));
    bot.Work();
    return telegram.AnswerTo(query).value_or("(no answer)");
  };
  anna.Say("/start");
  bot.Work();
  const std::string failed = "❗ Error in operation.";
  const struct {
    std::string Code;
    std::string Numbers;
    std::string Answer;
    std::string State;
  } cases[] = {
      {"ip_limit_c", " 3", "✅ ben: IP limit set to 3.", "3 IPs, 0 GB, 0 days, on, user 0"},
      {"ip_limit_c", "", failed, "3 IPs, 0 GB, 0 days, on, user 0"},
      {"ip_limit_c", " x", failed, "3 IPs, 0 GB, 0 days, on, user 0"},
      {"limit_traffic_c", " 5", "✅ ben: Traffic limit changed.", "3 IPs, 5 GB, 0 days, on, user 0"},
      {"limit_traffic_c", " -5", failed, "3 IPs, 5 GB, 0 days, on, user 0"},
      {"limit_traffic_in", " 0 -1", "✅ Operation successful!", "3 IPs, 5 GB, 0 days, on, user 0"},
      {"limit_traffic_in", " 99999 9", failed, "3 IPs, 5 GB, 0 days, on, user 0"},
      {"reset_exp_c", " 30", "✅ ben: Expiry changed.", "3 IPs, 5 GB, -30 days, on, user 0"},
      // Two admins who do the same don't undo each other's work.
      {"client_disable", "", "✅ ben: Disabled.", "3 IPs, 5 GB, -30 days, off, user 0"},
      {"client_disable", "", "✅ ben: Disabled.", "3 IPs, 5 GB, -30 days, off, user 0"},
      {"reset_traffic_c", "", "✅ ben: Traffic reset.", "3 IPs, 5 GB, -30 days, off, user 0"},
  };
  for (const auto& [code, numbers, answer, after] : cases) {
    EXPECT_EQ(press(code, numbers), answer) << code << numbers;
    EXPECT_EQ(state(), after) << code << numbers;
  }
  EXPECT_EQ(press("limit_traffic_in", " 12 5"), "");
  EXPECT_THAT(anna.Read(), HasSubstr("Confirm: 125"));

  press("tg_user");
  EXPECT_THAT(anna.Read(), HasSubstr("[👤 Select Telegram User]"));
  press("tgid_pick");
  anna.Pick(43);
  bot.Work();
  EXPECT_THAT(anna.Read(), HasSubstr("Telegram user saved."));
  EXPECT_EQ(state(), "3 IPs, 5 GB, -30 days, off, user 43");
  EXPECT_EQ(press("tgid_remove_c"), "✅ ben: Telegram user removed.");
  EXPECT_EQ(state(), "3 IPs, 5 GB, -30 days, off, user 0");

  // Whom only his limits have ended can still be switched off.
  for (const auto& [reason, button] : {std::pair("off", "Confirm Enable?"), {"quota", "Confirm Disable?"}}) {
    ASSERT_TRUE(panel->Panel->Wings.Storage.Database.Execute(
        "UPDATE client_traffics SET ended_by = ? WHERE email = 'ben'", std::string(reason)));
    press("toggle_enable");
    EXPECT_THAT(anna.Read(), HasSubstr(button));
  }
}

TEST_P(TelegramBotTest, TwoTapsAddDaysOnceAlsoIfTheProcessEndsBetweenThem) {
  AddClients({"ben"}, 0);
  const std::int64_t id = idOf("ben");
  const auto days = [&] {
    return store::GetRecordByEmail(panel->Panel->Wings.Storage.Database, "ben")->ExpiryTime / -86'400'000;
  };
  std::string tenMore;
  {
    test::Bot bot(panel->Panel->Wings, Transport());
    anna.Say("/start");
    anna.SendPress("reset_exp " + ClientWord(id));
    bot.Work();
    const test::TelegramPost question = anna.Posts().back();
    for (const auto& row : question.Keyboard.Buttons)
      for (const test::TelegramButton& button : row)
        if (button.Label == "Add 10 Days") tenMore = button.Data;
    for (int tap = 0; tap < 2; ++tap) {
      anna.SendPress(tenMore);
      bot.Work();
    }
    EXPECT_EQ(days(), 10);
  }
  // Telegram may not have heard that the press has arrived.
  test::Bot next(panel->Panel->Wings, Transport());
  const std::string query = anna.SendPress(tenMore);
  next.Work();
  EXPECT_THAT(telegram.AnswerTo(query).value_or(""), HasSubstr("out of date"));
  EXPECT_THAT(anna.Read(), HasSubstr("[📅 Change Expiry Date]"));
  EXPECT_EQ(days(), 10);
}

TEST_P(TelegramBotTest, OldButtonsFollowTheClientWhoseTheyAre) {
  const std::string longName(90, 'n');
  AddClients({"ann", "ben"}, 0);
  const std::int64_t id = idOf("ann");
  changes::Directory& directory = panel->Panel->Wings.Changes.Directory;
  const auto press = [&] {
    // Each time a new process, as the buttons of a message outlive the panel.
    test::Bot bot(panel->Panel->Wings, Transport());
    const std::string query = anna.SendPress("client_refresh " + ClientWord(id));
    bot.Work();
    bot.Work();  // confirms the first
    return telegram.AnswerTo(query).value_or("(no answer)");
  };
  anna.Say("/start");
  EXPECT_EQ(press(), "✅ ann: Client refreshed.");
  ASSERT_TRUE(directory.RenameByEmail("ann", longName, SystemClock()));
  EXPECT_EQ(press(), "✅ " + longName + ": Client refreshed.");
  ASSERT_TRUE(directory.DeleteByEmail(longName, false));
  AddClients({"eve"}, 0);
  EXPECT_EQ(press(), "❌ This button is out of date. Please open the main menu again.");
  EXPECT_THAT(telegram.Refusals(), IsEmpty());
}

TEST_P(TelegramBotTest, OnlyAdminsAreWaitedForLong) {
  AddClients({"ben"}, 43);
  std::atomic<int> waits = 0;
  BotApi::Sources transport = Transport();
  transport.Pause = [&](const Context&, std::chrono::milliseconds time) {
    if (time > 30s) ++waits;
    telegram.Skip(time);
    return true;
  };
  test::Bot bot(panel->Panel->Wings, std::move(transport));
  for (test::Person* person : {&anna, &ben}) person->Say("/start");
  bot.Work();

  telegram.Flood(1h, ben.Id);
  for (const char* text : {"/start", "/id", "/unknown"}) ben.Say(text);
  ben.SendPress("client_traffic");
  bot.Work();
  EXPECT_EQ(waits, 0);

  telegram.Flood(1h, anna.Id);
  anna.Say("/id");
  bot.Work();
  EXPECT_EQ(waits, 1);
  EXPECT_THAT(anna.Read(), HasSubstr("Your ID"));
}

TEST_P(TelegramBotTest, OwnersReachAllTheirClientsHoweverMany) {
  std::vector<std::string> emails;
  for (int i = 0; i < 100; ++i) emails.push_back(fmt::format("client{}", i));
  AddClients(emails, 43);
  test::Bot bot(panel->Panel->Wings, Transport());
  ben.Say("/start");
  std::set<std::string> seen;
  for (std::string next = "-"; !next.empty();) {
    bot.Work();
    next.clear();
    const test::TelegramPost screen = ben.Posts().back();
    for (const auto& row : screen.Keyboard.Buttons)
      for (const test::TelegramButton& button : row)
        if (button.Label.starts_with("client")) seen.insert(button.Label);
        else if (button.Label == "›" && button.Data.starts_with("own_clients")) next = button.Data;
    if (!next.empty()) ben.SendPress(next);
  }
  EXPECT_EQ(seen.size(), emails.size());
  EXPECT_THAT(telegram.Refusals(), IsEmpty());
}

TEST_P(TelegramBotTest, ClientsSeeAllTheirLinksPageByPage) {
  const std::string remark = "Очень быстрый сервер с очень длинным названием в городе на море ";
  const json::array clients{{{"id", "b2c5a4f0-5a8b-4f4c-9d7e-000000000001"},
                             {"email", "ben"},
                             {"subId", "sub"},
                             {"tgId", 43},
                             {"enable", true}}};
  for (int i = 1; i <= 7; ++i)
    Succeed("/inbounds/add", {{"enable", true},
                              {"remark", remark + std::to_string(i)},
                              {"port", test::FreePort()},
                              {"protocol", "vless"},
                              {"settings", {{"clients", clients}, {"decryption", "none"}}}});
  test::Bot bot(panel->Panel->Wings, Transport());
  ben.Say("/start");
  bot.Work();
  std::size_t links = 0;
  for (const char* button : {"client_individual_links", "pg:next", "pg:next", "pg:next"}) {
    ben.SendPress(button);
    bot.Work();
    const std::string page = ben.Posts().back().Content.Text;
    EXPECT_THAT(page, HasSubstr("vless://")) << button;
    for (std::size_t at = 0; (at = page.find("vless://", at)) != page.npos; ++at) ++links;
  }
  EXPECT_GE(links, 7u);
  EXPECT_THAT(ben.Read(), HasSubstr("[‹][Page 4 of 4][·]"));
}

TEST_P(TelegramBotTest, LinksLeadToWhereTheSettingsSay) {
  AddClients({"ben"}, 43);
  ASSERT_TRUE(panel->Panel->Wings.Storage.Database.Execute("UPDATE clients SET sub_id = 'a#b'"));
  test::Bot bot(panel->Panel->Wings, Transport());
  ben.Say("/start");
  bot.Work();
  const std::string own = net::OwnAddress();  // no phone knows what the machine calls itself
  const store::Settings::Texts tls = {{"subCertFile", "/c"}, {"subKeyFile", "/k"}};
  const struct {
    store::Settings::Texts Settings;
    std::string Address;
  } cases[] = {
      {{}, fmt::format("http://{}:{}/sub/a%23b", own, panel->SubPort)},
      {{{"webDomain", "panel.example"}, {"subPort", "80"}, {"subPath", "s"}}, "http://panel.example/s/a%23b"},
      {{{"subDomain", "sub.example"}, {"subPort", "443"}}, "http://sub.example:443/s/a%23b"},
      {tls, "https://sub.example/s/a%23b"},
      {{{"subURI", "https://cdn.example/x"}}, "https://cdn.example/x/a%23b"},
      {{{"subJsonEnable", "true"}, {"subJsonPath", "/j/"}}, "https://cdn.example/j/a%23b"},
  };
  for (const auto& [settings, address] : cases) {
    ASSERT_TRUE(panel->Panel->Wings.Storage.Settings.SetAll(settings));
    ben.SendPress("client_sub_links");
    bot.Work();
    EXPECT_THAT(ben.Read(), HasSubstr(address + "\n"));
  }
}

TEST_P(TelegramBotTest, WhoeverGetsATunnelReadsThatItIsForOneDevice) {
  Succeed("/inbounds/add", {{"enable", true}, {"port", test::FreePort()}, {"protocol", "amneziawg"}});
  Succeed("/clients/add", {{"client", {{"email", "ben"}, {"tgId", 43}}}, {"inboundIds", {1}}});
  test::Bot bot(panel->Panel->Wings, Transport());
  ben.Say("/start");
  bot.Work();
  for (const char* button : {"client_sub_links", "client_individual_links", "client_qr_links"}) {
    ben.SendPress(button);
    bot.Work();
    EXPECT_THAT(ben.Read(), HasSubstr("Ask for one for each device.")) << button;
  }
}

TEST_P(TelegramBotTest, ReportsTellWhoUsesMuchAndWhoRunsOut) {
  AddClients({"anna", "ben", "carl"}, 0);
  wiring::Wings& wings = panel->Panel->Wings;
  test::Bot bot(wings, Transport());
  constexpr std::int64_t gigabyte = std::int64_t{1} << 30;
  ASSERT_TRUE(wings.Storage.Settings.SetInt("trafficDiff", 1));
  ASSERT_TRUE(wings.Changes.Directory.SetClientQuotaByEmail("ben", 3));
  ASSERT_TRUE(wings.Changes.ClientResets.UpdateClientTrafficByEmail("ben", 1, 2 * gigabyte));
  ASSERT_TRUE(wings.Changes.ClientResets.UpdateClientTrafficByEmail("carl", 9 * gigabyte, 0));
  ASSERT_TRUE(wings.Changes.Directory.SetClientEnableByEmail("anna", false));
  anna.Say("/start");
  bot.Work();

  anna.SendPress("dep");
  bot.Work();
  EXPECT_THAT(anna.Read(), HasSubstr("Clients count:\n🛑 Disabled: 1\n🔜 Deplete Soon: 1\n"));
  EXPECT_THAT(anna.Read(), HasSubstr("Email: ben"));
  EXPECT_THAT(anna.Read(), Not(HasSubstr("Email: carl")));
  anna.SendPress("rep");
  bot.Work();
  const std::string report = anna.Read();
  EXPECT_LT(report.find("Email: carl"), report.find("Email: ben"));
  EXPECT_LT(report.find("Email: ben"), report.find("Email: anna"));
}

TEST_ON_BOTH_ENGINES(TelegramBotTest);

}  // namespace
