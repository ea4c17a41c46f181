/*
 * Runs the router with everything around it: people write or press in the fake Telegram, the
 * poller hands each update to Router::Take, and the handlers below answer through the messenger.
 * Handlers run beside the test, so it waits for what becomes visible in a chat. To see what runs
 * at once, some handlers stop in linger until goOn, and awaitLingering tells when enough of them
 * are there. The tests cover levels, typed input, limits on what runs at the same time, repeated
 * presses, and what is left over when the bot stops.
 */
#include "notify/telegram/frame/router.h"

#include <gmock/gmock.h>

#include "notify/telegram/chat/chat_fixture.h"
#include "notify/telegram/chat/poller.h"

namespace {

using namespace notify::telegram;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Anna, Dora and three others are admins. Ben is a client, who has "ben", and Carl a guest.
class RouterTest : public test::TelegramTest {
 protected:
  void answer(const Press& press, const std::string& text) { messenger_.Answer(press.Query, text); }

  void linger() {
    // Counted before the wait, so that whoever sees the number knows the handler holds its place.
    // Once go_ is true it stays so, and later handlers are counted but pass straight through.
    ++waiting_;
    waiting_.notify_all();
    go_.wait(false);
  }

  // Waits until so many handlers have begun to linger.
  void awaitLingering(int count) const {
    // Waits for any change from the number just seen and then looks again, as handlers come one by
    // one. It has no time limit: if too few come, the test hangs here.
    for (int seen; (seen = waiting_) < count;) waiting_.wait(seen);
  }

  void goOn() {
    go_ = true;
    go_.notify_all();
  }

  Router::Hooks hooks() {
    return {
        .IsClient = [](std::int64_t user) { return user == 43; },
        .FindClient = [this](const Actor& by, std::int64_t id) -> std::optional<NamedClient> {
          // A client who belongs to somebody else is answered like one who doesn't exist, so the
          // router can't tell a client the difference.
          if (id == 7 && (by.IsAdmin() || by.User == 43)) return ben();
          return id == 8 && by.IsAdmin() ? std::optional(NamedClient{8, "eve"}) : std::nullopt;
        },
        .TakeMarker = [](const Message& message, const Actor&) { return message.Text.starts_with("cl:"); },
        .Search =
            [this](const InlineQuery& query, Level level) {
              (void)Api->AnswerInline(
                  life_, query.Id,
                  {{.Id = "1", .Title = std::to_string(static_cast<int>(level)), .Text = "cl:1"}}, "");
            },
        .TakeInput =
            [this](const Message& message, const Actor& by, Awaited input) {
              if (input == Awaited::Email) messenger_.Notice(by, Html("email " + message.Text));
            }};
  }

  std::vector<Command> commands() {
    return {{.Name = "start",
             .Least = Level::Guest,
             .Run = [this](const CommandCall& call) { messenger_.Notice(call.By, Html("Welcome")); }},
            {.Name = "restart", .Run = [](const CommandCall&) { throw std::runtime_error("no core"); }},
            {.Name = "linger", .Least = Level::Guest, .Run = [this](const CommandCall&) { linger(); }},
            {.Name = "wait", .Run = [this](const CommandCall&) { linger(); }}};
  }

  // The quota is part of what describes the client, so a new quota_ makes the state on older
  // buttons outdated.
  NamedClient ben() const { return {7, "ben", quota_}; }

  Result<std::string> extend() {
    // With failures_ at 1 the first call fails and the second succeeds. The number in the answer
    // counts the changes that were really made.
    if (failures_-- > 0) return Fail("no room");
    return fmt::format("extended {}", ++extensions_);
  }

  std::vector<Action> actions() {
    // Has Change and Show in place of Run: the text from Change answers the press, and Show then
    // brings the new card. After a failed Change no card comes.
    return {{.Code = "extend",
             .NamesClient = true,
             .Change = [this](auto&) { return extend(); },
             .Show = [this](auto& press) { messenger_.Notice(press.By, Html("new card")); }},
            {.Code = "home", .Least = Level::Client, .Run = [this](auto& press) { answer(press, "home"); }},
            {.Code = "restart", .Run = [this](auto& press) { answer(press, "restarted"); }},
            {.Code = "linger",
             .Run =
                 [this](auto& press) {
                   linger();
                   answer(press, "done");
                 }},
            {.Code = NextPageData, .Run = [this](auto&) { linger(); }},
            {.Code = "client_links",
             .Least = Level::Client,
             .NamesClient = true,
             .Run = [this](auto& press) { answer(press, "links of " + press.Client.Email); }},
            {.Code = "add_client_email", .UsesDraft = true, .Run = [this](auto& press) {
               // The router supplies the draft because of UsesDraft, and the next text Anna types
               // is then taken as the email.
               inputs_.Set(press.By, Awaited::Email);
               press.Draft->Email = "set";
               answer(press, "Which?");
             }}};
  }

  std::string press(test::Person& person, const std::string& data) {
    const std::string query = person.SendPress(data);
    // Some presses are answered with an empty text, so a missing answer needs words of its own.
    Telegram.Until([&] { return Telegram.AnswerTo(query).has_value(); });
    return Telegram.AnswerTo(query).value_or("(no answer)");
  }

  test::Person& Ben = Telegram.Meet(43, "Ben");
  test::Person& Carl = Telegram.Meet(44, "Carl");
  test::Person& Dora = Telegram.Meet(45, "Dora");
  const Context life_;
  std::atomic<bool> go_ = false;
  std::atomic<int> waiting_ = 0;
  std::atomic<int> failures_ = 0;
  std::atomic<int> extensions_ = 0;
  std::string quota_ = "5 GB";
  LiveNotices notices_;
  ScreenMemory memory_;
  AwaitedInputs inputs_{[this] { return Now.load(); }};
  ClientDrafts drafts_;
  // Minus 7 is a group, and it is an admin chat like the others.
  const AdminChats admins_ = ParseAdminChats("42, 45, 46, 47, 48, -7").value();
  Inbox inbox_;
  CardStates cards_;
  const Messenger messenger_{
      life_, {.Api = *Api, .Texts = Texts, .Notices = notices_, .Clock = [this] { return Now.load(); }}};
  Screens screens_{life_,
                   {.Api = *Api, .Texts = Texts, .Messenger = messenger_, .Memory = memory_, .Clock = [this] {
                      return Now.load();
                    }}};
  Router router_{life_,
                 {.Texts = Texts,
                  .Messenger = messenger_,
                  .Screens = screens_,
                  .Inputs = inputs_,
                  .Drafts = drafts_,
                  .Admins = admins_,
                  .Inbox = inbox_,
                  .Cards = cards_},
                 hooks(),
                 commands(),
                 actions()};
  // Comes last, so it starts when all it needs is there and is destroyed first. No update can then
  // reach a router that is gone.
  const Poller poller_{*Api, inbox_, [this](Update update) { router_.Take(std::move(update)); }};
};

TEST_F(RouterTest, CommandsAnswerByLevelAndVanish) {
  Carl.Say("/start");
  Carl.WaitFor("Welcome");
  // A guest gets no reply to this, not even that the command is unknown, as the exact comparison
  // of Carl's chat shows at the end. Ben, a client, is told.
  Carl.Say("/restart");
  Ben.Say("/restart");
  Ben.WaitFor("❗ Unknown command.");
  Anna.Say("/begin@paneltestbot");
  Anna.WaitFor("❗ Unknown command.");
  // The handler throws, and the next command must still be served.
  Anna.Say("/restart");  // fails
  // Neither the command nor the bot's name depends on upper or lower case, and words after them do
  // no harm.
  Anna.Say("/Start@PANELtestbot now");
  Anna.WaitFor("Welcome");
  // Meant for another bot, so it is neither answered nor deleted.
  Anna.Say("/start@OtherBot");
  ASSERT_TRUE(Telegram.Until([&] { return !Ben.Read().contains("> ") && !Carl.Read().contains("> "); }));
  ASSERT_TRUE(
      Telegram.Until([&] { return !Anna.Read().contains("> /restart") && !Anna.Read().contains("PANEL"); }));
  EXPECT_EQ(Carl.Read(), "Welcome\n[🙈 Hide]\n");
  EXPECT_THAT(Anna.Read(), HasSubstr("> /start@OtherBot"));
}

TEST_F(RouterTest, PressesAreAnsweredByLevel) {
  for (test::Person* person : {&Anna, &Ben, &Carl}) person->Say("/start"), person->WaitFor("Welcome");
  const std::string refused = "❗ Error in operation.";
  const std::string outdated = "❌ This button is out of date. Please open the main menu again.";
  EXPECT_EQ(press(Anna, "restart"), "restarted");
  EXPECT_EQ(press(Anna, "client_links /7"), "links of ben");
  EXPECT_EQ(press(Anna, "client_links /9"), outdated);
  for (const char* email : {"ben", "7"})  // earlier versions named a client so
    EXPECT_EQ(press(Anna, fmt::format("client_links {}", email)), outdated) << email;
  EXPECT_EQ(press(Anna, "nonsense"), refused);

  EXPECT_EQ(press(Ben, "restart"), refused);
  EXPECT_EQ(press(Ben, "client_links /7"), "links of ben");
  // Client 8 exists, but Ben gets the same answer as for an unknown one.
  EXPECT_EQ(press(Ben, "client_links /8"), outdated);
  EXPECT_EQ(press(Ben, "home"), "home");
  EXPECT_THAT(press(Carl, "home"), HasSubstr("Your ChatID: 44"));
}

TEST_F(RouterTest, TypedTextCountsOnlyWhileTheBotWaitsForIt) {
  // Texts are read one after the other, but buttons and commands beside them.
  const auto awaitTexts = [&] {
    // The text is sent after the one being tested. As texts are handled in order, the earlier one
    // is done once this one and the menu have gone.
    screens_.Show(ToMe, {.Text = Html("menu")});
    Anna.Say("❌ Close Keyboard");
    return Telegram.Until([&] { return !Anna.Read().contains("menu") && !Anna.Read().contains("Close"); });
  };
  Anna.Say("hello");
  ASSERT_TRUE(awaitTexts());
  Anna.Say("/start");
  Anna.WaitFor("Welcome");
  EXPECT_EQ(press(Anna, "add_client_email"), "Which?");
  // What the handler wrote to the draft must have been stored when the press ended.
  EXPECT_EQ(drafts_.Take({Me, Me})->Email, "set");
  Anna.Say("anna@example.org");
  Anna.WaitFor("email anna@example.org");
  EXPECT_THAT(Anna.Read(), Not(HasSubstr("email hello")));

  // Any button ends the waiting.
  EXPECT_EQ(press(Anna, "home"), "home");
  Anna.Say("late");
  ASSERT_TRUE(awaitTexts());
  EXPECT_THAT(Anna.Read(), Not(HasSubstr("email late")));
}

TEST_F(RouterTest, SlowCommandsHoldUpNeitherTextNorOtherAdmins) {
  // Three commands of one admin run at once. Four admins make 4 * 3 = 12, while nine of Anna's 12
  // wait. Typed text must pass them, and Dora, who has nothing running, must be served. In the end
  // all 12 + 9 = 21 have run.
  for (int i = 0; i < 12; ++i) Anna.Say("/wait");
  for (const std::int64_t id : {46, 47, 48})
    for (int i = 0; i < 3; ++i) Telegram.Meet(id, "Admin").Say("/wait");
  awaitLingering(12);
  inputs_.Set({Me, Me}, Awaited::Email);
  Anna.Say("anna");
  Anna.WaitFor("email anna");
  Dora.Say("/start");
  Dora.WaitFor("Welcome");
  EXPECT_EQ(waiting_, 12);
  goOn();
  ASSERT_TRUE(Telegram.Until([&] { return !Anna.Read().contains("/wait"); }));
  EXPECT_EQ(waiting_, 21);
}

TEST_F(RouterTest, AButtonActsOnceUntilItsScreenHasChanged) {
  Anna.Say("/start");
  Anna.WaitFor("Welcome");
  const std::string first = Anna.SendPress("linger");
  awaitLingering(1);
  // The same button on the same message is still at work, so the second press gets an empty answer
  // and does nothing. Another button of that message works.
  EXPECT_EQ(press(Anna, "linger"), "");
  EXPECT_EQ(press(Anna, "restart"), "restarted");
  // Turning pages is exempt: both presses reach the handler, which makes three with the first.
  for (int i = 0; i < 2; ++i) Anna.SendPress(std::string(NextPageData));  // to go two pages further
  awaitLingering(3);
  goOn();
  EXPECT_TRUE(Telegram.Until([&] { return Telegram.AnswerTo(first) == "done"; }));
  // The button may be freed a little after its answer is seen, so the press is repeated. Presses
  // that come too early don't run the handler, and the count ends at 4.
  EXPECT_TRUE(Telegram.Until([&] { return press(Anna, "linger") == "done"; }));
  EXPECT_EQ(waiting_, 4);
}

TEST_F(RouterTest, WhoeverSeesWhatCameOfAPressMeansTheNextOne) {
  Anna.Say("/start");
  Anna.WaitFor("Welcome");
  int presses = 0;
  for (const char* text : {"before", "after"}) {
    // A new screen frees its buttons although the earlier press is still running. If the second
    // press were taken for a repeat, the count would never reach 2.
    screens_.Show({Anna.Id, Patience::Admin}, {.Text = Html(text)});
    Anna.SendPress("linger");
    awaitLingering(++presses);
  }
  // Lets both handlers end, as they would otherwise block for good.
  goOn();
}

TEST_F(RouterTest, OneCardChangesOneThingWhoeverPressesItAgain) {
  for (test::Person* person : {&Anna, &Dora}) person->Say("/start"), person->WaitFor("Welcome");
  const std::string outdated =
      "❗ This card was out of date, so your tap has changed nothing. "
      "Here is how things stand now.";
  const auto tap = [&](test::Person& person, const std::string& data) {
    std::string answer;  // it is "" while the router is still busy with the tap before
    while (answer.empty()) answer = press(person, data);
    return answer;
  };
  const auto button = [&] { return "extend /7 #" + cards_.Of(ben().AsSubject()); };
  const std::string first = button();
  // A change that failed doesn't use up the state on the button, so the same button works at the
  // next tap.
  failures_ = 1;
  EXPECT_EQ(tap(Anna, first), "❗ Error in operation.");
  EXPECT_THAT(Anna.Read(), Not(HasSubstr("new card")));
  EXPECT_EQ(tap(Anna, first), "extended 1");
  // The change made this state old for everybody. Dora's tap changes nothing, but it brings her
  // the card as it is now.
  EXPECT_EQ(tap(Anna, first), outdated);
  EXPECT_EQ(tap(Dora, first), outdated);
  Dora.WaitFor("new card");
  EXPECT_EQ(tap(Anna, "extend /7"), outdated);  // as an earlier version made it

  const std::string second = button();
  // Nobody pressed anything here. The state comes from the client himself, so a change made
  // elsewhere counts too.
  quota_ = "9 GB";  // somebody changes it on the pages
  EXPECT_EQ(tap(Dora, second), outdated);
  EXPECT_EQ(tap(Dora, button()), "extended 2");
}

TEST_F(RouterTest, WhatHasNotBegunAtTheEndIsLeftForTheNextBot) {
  for (int i = 0; i < 5; ++i) Anna.Say("/wait");
  for (int i = 0; i < 3; ++i) Carl.Say("/linger");
  // Three commands of Anna, an admin, and one of Carl, a guest, run at once. Two of each are left
  // waiting.
  awaitLingering(4);
  // Must come before goOn, or the waiting commands would take the places that become free.
  life_.Cancel();
  goOn();
  std::vector<std::string> left;
  while (left.size() < 4) {
    // The rest may arrive in several portions, so they are collected until four are there.
    for (const Update& update : inbox_.TakeLeft()) left.push_back(std::get<Message>(update).Text);
    std::this_thread::yield();
  }
  EXPECT_THAT(left, testing::UnorderedElementsAre("/wait", "/wait", "/linger", "/linger"));
  EXPECT_EQ(waiting_, 4);
}

TEST_F(RouterTest, NobodyWaitsForAFewWhoSendMuch) {
  std::vector<test::Person*> crowd;
  for (int i = 0; i < 5; ++i) crowd.push_back(&Telegram.Meet(100 + i, "Stranger"));
  for (int i = 0; i < 20; ++i)
    for (test::Person* person : crowd) person->Say("/linger");
  // Each stranger has one command running, which makes five, and the other 95 must not delay Anna
  // or Ben.
  awaitLingering(5);
  for (test::Person* person : {&Anna, &Ben}) {
    person->Say("/start");
    person->WaitFor("Welcome");
  }
  goOn();
  // Five commands of each were waiting or running, and the rest is dropped.
  const auto handled = [&] {
    std::ptrdiff_t handled = 0;
    // A handled command is deleted from the chat and a dropped one stays, so what is missing from
    // the 20 was handled: 5 for each of 5 people, 25 in all.
    for (test::Person* person : crowd) handled += 20 - std::ssize(person->Posts());
    return handled;
  };
  ASSERT_TRUE(Telegram.Until([&] { return handled() >= 25; }));
  EXPECT_EQ(waiting_, 25);
}

TEST_F(RouterTest, NoClientWaitsForStrangers) {
  for (int i = 0; i < 12; ++i) Telegram.Meet(100 + i, "Stranger").Say("/linger");
  // Twelve strangers have one command each, but only six run together. Ben is served while the
  // other six still wait.
  awaitLingering(6);
  Ben.Say("/start");
  Ben.WaitFor("Welcome");
  EXPECT_EQ(waiting_, 6);
  goOn();
}

TEST_F(RouterTest, GroupsAndGuestsLearnNothing) {
  Telegram.MakeGroup(-7);
  for (const char* text : {"Hello", "/start@OtherBot", "How are you?", "/start", "Fine", "/id@PanelTestBot"})
    Telegram.SayInGroup(-7, Anna, text);
  // Six posts by Anna and two replies. Only "/start" and "/id@PanelTestBot" are meant for this
  // bot, so nothing else is answered. Even an admin gets just the hint about private chats here.
  ASSERT_TRUE(Telegram.Until([&] { return Telegram.PostsIn(-7).size() == 8; }));
  for (const test::TelegramPost& post : Telegram.PostsIn(-7)) {
    if (!post.IsFromBot) continue;
    EXPECT_EQ(post.Content.Text, "🔒 This bot works only in private chats.");
  }
  EXPECT_EQ(Anna.Search("cl").at(0).Title, "2");
  EXPECT_EQ(Ben.Search("cl").at(0).Title, "1");
  EXPECT_EQ(Carl.Search("cl").at(0).Title, "0");
}

}  // namespace
