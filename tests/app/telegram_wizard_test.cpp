// Admins add clients in the Telegram bot, and find inbounds and clients there.
#include "app/telegram_fixture.h"
#include "store/directory/rows.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// press() sends raw button data, open() brings up the form for a new client, and titles() reduces
// a search to the titles of its results. The tests mix them with presses by label, which depend on
// the keyboard that the chat shows at that moment.
class TelegramWizardTest : public test::TelegramPanelTest {
 protected:
  // Waits for the answer to this very query, so the answer to another press can't be mistaken for
  // it. When the wait ends without one, a readable text comes back and the caller's comparison
  // fails, instead of an empty optional throwing.
  std::string press(const std::string& data) {
    const std::string query = Anna.SendPress(data);
    Telegram.Until([&] { return Telegram.AnswerTo(query).has_value(); });
    return Telegram.AnswerTo(query).value_or("(no answer)");
  }
  void open() {
    Anna.Say("/id");
    press("addc");
    // Callers go on to press labels of this form, so it has to be there before they do.
    Anna.WaitFor("Panel › New client");
  }
  std::vector<std::string> titles(const std::string& search, const std::string& offset = "") {
    std::vector<std::string> titles;
    for (const test::TelegramResult& result : Anna.Search(search, offset)) titles.push_back(result.Title);
    return titles;
  }
};

TEST_P(TelegramWizardTest, AddsAClientDespiteMistakes) {
  // A name with angle brackets has to come back unchanged in the button labels and in the summary.
  const auto home = AddInbound("home"), away = AddInbound("<away>");
  open();
  EXPECT_EQ(Anna.Press("✅ Add Enabled"), "Choose an Inbound");

  Anna.Press("📧 Change Email");
  // The space makes this email invalid. The question stays open after the refusal, so the next
  // text is taken without another press of the button.
  Anna.Say("ben smith");
  Anna.WaitFor("Invalid input");
  Anna.Say("ben");
  // The line break belongs to the check: "Email: ben" alone would also match "Email: ben smith".
  Anna.WaitFor("Email: ben\n");
  Anna.Press("👤 Set Telegram User");
  Anna.Say("43x");
  Anna.WaitFor("Invalid input");
  Anna.Say("43");
  Anna.WaitFor("Telegram User: 43");
  Anna.Press("💬 Change Comment");
  Anna.Say("a note");
  Anna.WaitFor("Comment: a note\n");
  Anna.Press("💬 Change Comment");
  Anna.Say("");  // a picture
  Anna.WaitFor("Invalid input");
  // Closes the open question. The text sent next must not become the comment, which the row proves
  // at the end by still holding "a note".
  Anna.Press("🏷️ Use default");
  Anna.Say("not meant for the bot");

  // One inbound is ticked and unticked again, so the summary must name the other one alone. The
  // label carries the state, so "✅ home" can be pressed only after the keyboard was redrawn.
  Anna.Press("🔌 Attached Inbounds: 0");
  Anna.Press("☐ home (vless)");
  Anna.Press("☐ <away> (vless)");
  Anna.Press("✅ home (vless)");
  Anna.Press("✅ Done");
  Anna.WaitFor("Inbounds: <away>");

  // The amount is not a number. The press gets an error, and the draft goes on as if nothing had
  // happened.
  EXPECT_EQ(press("add_client_limit_traffic_in x"), "❗ Error in operation.");
  Anna.Press("🚧 Traffic Limit");
  Anna.Press("🔢 Custom");
  // Digits are appended to what was typed: 1 and then 2 give 12, not 3.
  Anna.Press("1");
  Anna.Press("2");
  EXPECT_EQ(Anna.Press("✅ Confirm: 12"), "✅ Operation successful!");
  Anna.WaitFor("Traffic Limit: 12.00GB");
  Anna.Press("📅 Change Expiry Date");
  Anna.Press("1 Month");
  Anna.WaitFor("Expires In: 30 Days");
  Anna.Press("🔢 IP Limit");
  Anna.Press("♾ Unlimited");

  // An impatient admin presses twice.
  const std::string first = Anna.SendPress("add_client_submit_enable");
  const std::string second = Anna.SendPress("add_client_submit_enable");
  ASSERT_TRUE(Telegram.Until([&] { return Telegram.AnswerTo(first) && Telegram.AnswerTo(second); }));
  EXPECT_EQ(Telegram.AnswerTo(first), "✅ Operation successful!");
  // The second press may come while the first is handled or after it. Either answer will do, but
  // not a second success.
  EXPECT_THAT(Telegram.AnswerTo(second).value(),
              testing::AnyOf("", "❌ This button is out of date. Please open the main menu again."));
  Anna.WaitFor("Email: ben");
  const ClientRecord ben = store::GetRecordByEmail(Wings().Storage.Database, "ben").value();
  EXPECT_EQ(ben.TgID, 43);
  // The field holds bytes despite its name: 12 << 30 is 12,884,901,888.
  EXPECT_EQ(ben.TotalGB, 12LL << 30);
  // A negative expiry is a length of time that hasn't begun to run: 30 days of 86,400,000 ms give
  // -2,592,000,000.
  EXPECT_EQ(ben.ExpiryTime, -30 * 86'400'000LL);
  EXPECT_EQ(ben.Comment, "a note");
  EXPECT_TRUE(ben.Enable);
  EXPECT_THAT(store::GetInboundIdsForRecord(Wings().Storage.Database, ben.Id).value(), ElementsAre(away));
  EXPECT_NE(home, away);
  EXPECT_THAT(Telegram.Refusals(), testing::IsEmpty());
}

TEST_P(TelegramWizardTest, QuickPressesDontMix) {
  std::vector<std::int64_t> inbounds;
  for (int i = 0; i < 7; ++i) inbounds.push_back(AddInbound(fmt::format("{}", i)));
  open();
  std::vector<std::string> queries;
  // Fourteen presses go out without waiting for answers. Each names the state it wants, so the
  // second round must leave 7 attached, where a plain toggle would end at 0.
  for (int tap = 0; tap < 2; ++tap)
    for (const std::int64_t id : inbounds)
      queries.push_back(Anna.SendPress(fmt::format("add_client_toggle_attach {} 0 on", id)));
  ASSERT_TRUE(Telegram.Until([&] {
    return std::ranges::all_of(queries, [&](auto& query) { return Telegram.AnswerTo(query).has_value(); });
  }));
  Anna.WaitFor("Attached Inbounds: 7");
  EXPECT_THAT(Anna.Read(), HasSubstr("[✅ 6 (vless)]\n[✅ Done]"));
}

TEST_P(TelegramWizardTest, AllInboundsCanBeAttachedHoweverMany) {
  for (int i = 1; i <= 41; ++i) AddInbound(fmt::format("inbound {}", i));
  open();
  Anna.Press("🔌 Attached Inbounds: 0");
  // Inbound 41 is out of sight on the first page. Its tick has to outlast the way back to that
  // page, as the summary is built from the draft and not from the visible buttons.
  Anna.Press("›");
  Anna.Press("☐ inbound 41 (vless)");
  Anna.WaitFor("✅ inbound 41 (vless)");
  Anna.Press("‹");
  Anna.WaitFor("☐ inbound 1 (vless)");
  Anna.Press("✅ Done");
  Anna.WaitFor("Inbounds: inbound 41");
}

TEST_P(TelegramWizardTest, AnInboundFoundBySearchJoinsTheDraft) {
  AddInbound("home");
  AddInbound("away");
  open();
  Anna.Press("📧 Change Email");
  Anna.Say("ben");
  Anna.WaitFor("Email: ben\n");
  // Saying the text of a result is what picking it in the chat does. Both picks must land in the
  // open draft and leave its email alone.
  for (const char* name : {"home", "away"}) Anna.Say(Anna.Search(fmt::format("add {}", name)).at(0).Text);
  Anna.WaitFor("Attached Inbounds: 2");
  EXPECT_THAT(Anna.Read(), HasSubstr("Email: ben\n"));
}

TEST_P(TelegramWizardTest, AnAbandonedDraftIsNotContinued) {
  AddInbound("home");
  open();
  Anna.Press("👤 Set Telegram User");
  Anna.Say("43");
  Anna.WaitFor("Telegram User: 43");
  Anna.Say("/start");
  // The count in the main menu shows that "/start" was carried out. Without this wait the next
  // text might still meet the old draft.
  Anna.WaitFor("Inbounds: 1");
  Anna.Say(Anna.Search("add home").at(0).Text);
  Anna.WaitFor("Telegram User: —");
  EXPECT_THAT(Anna.Read(), HasSubstr("Inbounds: home"));
}

TEST_P(TelegramWizardTest, SearchesFindInboundsAndClients) {
  std::map<std::string, std::int64_t> many;
  for (int i = 0; i < 60; ++i) many[fmt::format("client{:02}", i)] = 0;
  const auto home = AddInbound("Home", many);
  // client00 is on both inbounds, so there are 60 + 2 = 62 different clients.
  const auto office = AddInbound("Büro", {{"client00", 0}, {"Ümit", Ben.Id}, {"Анна_Петрова", 0}});
  Anna.Say("/id");
  Ben.Say("/id");
  EXPECT_THAT(titles(""), ElementsAre("Home", "Büro"));
  EXPECT_THAT(titles("BÜRO"), ElementsAre("Büro"));
  EXPECT_THAT(titles("add home"), ElementsAre("Home"));
  EXPECT_THAT(titles("cl ümit"), ElementsAre("Ümit"));
  EXPECT_THAT(titles("cl анна_петрова"), ElementsAre("Анна_Петрова"));
  // The email has to match whole when an inbound follows: client50 to client59 begin with
  // "client5", yet none is listed.
  EXPECT_THAT(titles("CL client5 home"), ElementsAre("Nothing found"));
  EXPECT_THAT(titles("cl client59 home"), ElementsAre("client59"));
  EXPECT_EQ(titles("cl").size(), 50);
  // The first page holds 50 of the 62 clients, which leaves 12. A client on two inbounds is
  // counted once.
  EXPECT_THAT(titles("cl", "50").size(), 12);
  EXPECT_THAT(titles("cl", "500"), testing::IsEmpty());
  EXPECT_EQ(titles(fmt::format("cl {} client00", home)).size(), 1);
  // A number names an inbound by its id, but not when written with a leading zero.
  EXPECT_THAT(titles("cl 0" + std::to_string(home)), ElementsAre("Nothing found"));
  // A percent sign is a wildcard in SQL's LIKE, and must be taken literally here.
  EXPECT_THAT(titles("cl 100%"), ElementsAre("Nothing found"));
  // One client carries Ben's id, but that doesn't let him search.
  EXPECT_EQ(Ben.Search("cl").at(0).Title, "Nothing found");

  EXPECT_THAT(Anna.Search("cl ümit").at(0).Description, HasSubstr("✅ · Büro"));
  Succeed(fmt::format("/inbounds/setEnable/{}", office), {{"enable", false}});
  EXPECT_THAT(Anna.Search("cl ümit").at(0).Description, HasSubstr("⛔ Server switched off · Büro"));

  Anna.Say(Anna.Search("cl client59").at(0).Text);
  Anna.WaitFor("Email: client59");
  Anna.Say(Anna.Search("add Home").at(0).Text);
  Anna.WaitFor("Inbounds: Home");
  Anna.Say(fmt::format("inb:{}", home));
  Anna.WaitFor("Clients: 60");
  EXPECT_THAT(Anna.Press("🔍 Find client…"), HasSubstr("client00\n"));

  // Cards with buttons that change a client are for admins.
  for (const char* text : {"cl:client00", "cl:Ümit", "add:1", "/status"}) Ben.Say(text);
  // "/status" was sent last, so its reply is the sign that the texts before it have had their
  // turn.
  Ben.WaitFor("The bot is working");
  EXPECT_THAT(Ben.Read(), Not(HasSubstr("Email: ")));
  EXPECT_THAT(Telegram.Refusals(), testing::IsEmpty());
}

TEST_P(TelegramWizardTest, WithoutInlineModeTheButtonTellsHowToTurnItOn) {
  AddInbound("home", {{"ben", 0}});
  Telegram.SetInline(false);
  // The bot has to start anew with inline mode off to offer the warning button.
  ASSERT_TRUE(Panel->Panel->Restart());
  Anna.Say("/id");
  press("cli");
  Anna.Press("⚠️ Inline mode is off");
  Anna.WaitFor("@BotFather");
  Anna.Press("Check again");
  Telegram.SetInline(true);
  EXPECT_TRUE(Telegram.Until([&] {
    press("inline_recheck");  // does nothing while an earlier press of the button is being carried out
    return Anna.Read().contains("🔍 Find inbound…");
  }));
}

TEST_ON_BOTH_ENGINES(TelegramWizardTest);

}  // namespace
