/*
 * Checks the Messenger, which stands between the bot's screens and the client and copes with long
 * texts, missing answers, floods and repeated events. How long it keeps trying depends on the
 * Patience of the recipient. Notices of the same event in a chat are gathered in one message, with
 * their times taken from the fixture's Now. Most outcomes are read from Anna's chat, and the
 * waiting from Pauses.
 */
#include "notify/telegram/chat/messenger.h"

#include <gmock/gmock.h>

#include "notify/telegram/chat/chat_fixture.h"

namespace {

using namespace notify::telegram;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class MessengerTest : public test::TelegramTest {
 protected:
  // Having spoken, Anna can be reached; with her message deleted, her chat starts out empty.
  MessengerTest() { Anna.Delete(Anna.Say("/start")); }

  const Context life_;
  LiveNotices notices_;
  const Messenger messenger_{
      life_, {.Api = *Api, .Texts = Texts, .Notices = notices_, .Clock = [this] { return Now.load(); }}};
};

TEST_F(MessengerTest, LongTextsArriveWholeEvenInAFlood) {
  Html text;
  for (int i = 0; i < 1000; ++i) text += Bold(fmt::format("<client {}>", i)) + Html("\r\n\r\n");
  Telegram.Flood(30s);
  // The text needs several messages. The id returned is that of the last one, which also carries
  // the buttons.
  const std::int64_t last = messenger_.Send(ToMe, text, ButtonRows{{{.Label = "End", .Data = "end"}}});
  ASSERT_EQ(last, Anna.Posts().back().Id);
  const std::string chat = Anna.Read();
  for (int i = 0; i < 1000; i += 111) EXPECT_THAT(chat, HasSubstr(fmt::format("<client {}>", i)));
  // "[End]" and its line break are 6 characters, so nothing follows the button.
  EXPECT_EQ(chat.find("[End]"), chat.size() - 6);
  EXPECT_EQ(Telegram.ImpatientCalls(), 0);
  EXPECT_THAT(Telegram.Refusals(), IsEmpty());

  // Blank text is not sent, and 0 says that there is no message.
  EXPECT_EQ(messenger_.Send(ToMe, Html(" \r\n")), 0);
}

TEST_F(MessengerTest, OnlyAMissingAnswerIsTriedAgain) {
  Telegram.Garble("", 4);  // the client itself sends each message three times
  EXPECT_NE(messenger_.Send(ToMe, Html("text")), 0);
  // The client uses up three of the four missing answers. After one pause the second round loses
  // its first try and succeeds with the next.
  EXPECT_THAT(Pauses, ElementsAre(1s));
  Anna.Block();
  EXPECT_EQ(messenger_.Send(ToMe, Html("text")), 0);
  // A single refusal is listed, so the blocked message was not tried again.
  EXPECT_THAT(Telegram.Refusals(), ElementsAre("sendMessage: Forbidden: bot was blocked by the user"));
}

TEST_F(MessengerTest, ARepeatedEventIsCountedInItsNotice) {
  const auto happen = [&](UnixMs minutesLater) {
    Now += minutesLater * 60 * 1000;
    EXPECT_TRUE(messenger_.LiveNotice(ToMe, "node.down:de1", Html("Node <de1> is DOWN")));
  };
  happen(0);
  happen(1);
  // Half an hour after the first event the notice is still edited. After 31 quiet minutes a new
  // one is sent.
  happen(29);
  const std::string body = "Node <de1> is DOWN", hide = "\n[🙈 Hide]\n";
  ASSERT_EQ(Anna.Posts().size(), 1u);
  EXPECT_THAT(Anna.Read(), HasSubstr(body + "\n\n🔁 repeated 3× · last "));

  happen(31);
  ASSERT_EQ(Anna.Posts().size(), 2u);
  EXPECT_THAT(Anna.Read(), HasSubstr(body + hide));

  // Deleted by the bot or by the user.
  messenger_.DeleteNotice(ToMe, Anna.Posts().back().Id);
  // An edit is impossible once the notice is gone, so a new one is sent and its count starts
  // afresh.
  happen(1);
  Anna.Delete(Anna.Posts().back().Id);
  happen(1);
  ASSERT_EQ(Anna.Posts().size(), 2u);
  EXPECT_EQ(Anna.Posts().back().Content.Text, body);
}

TEST_F(MessengerTest, EachChatCountsForItselfHoweverLongAnotherMustWait) {
  test::Person& ben = Telegram.Meet(43, "Ben");
  ben.Say("/start");
  const auto happen = [&](std::int64_t chat) {
    EXPECT_TRUE(messenger_.LiveNotice({chat, Patience::Admin}, "xray.crash", Html("Xray CRASHED")));
  };
  happen(Me);
  Now -= 60'000;  // what had to wait tells of a moment that has long passed for the others
  // Ben's event comes with an earlier time than Anna's. It must not disturb her notice, which is
  // one minute old at her next event and counts 2.
  happen(ben.Id);
  Now += 120'000;
  happen(Me);
  EXPECT_THAT(Anna.Read(), HasSubstr("repeated 2×"));
  EXPECT_EQ(Anna.Posts().size(), 1u);
}

TEST_F(MessengerTest, WhatTheBotSaysByItselfArrivesHoweverLongTelegramIsAway) {
  Telegram.Garble("", 60);
  EXPECT_TRUE(messenger_.Deliver({Me, Patience::News}, Html("text")));
  // Sixty missing answers are 20 rounds of three tries. News outlasts them all, with pauses that
  // reach a minute.
  EXPECT_GT(Pauses.size(), 10u);
  EXPECT_EQ(Pauses.back(), 60s);
}

TEST_F(MessengerTest, AnEventWithoutAnAnswerHasFailedThoughItMayHaveArrived) {
  const auto happen = [&] { return messenger_.LiveNotice(ToMe, "xray.crash", Html("It is DOWN")); };
  // Three missing answers use up one call of the client, and LiveNotice reports the failure
  // instead of starting another round.
  Telegram.Garble("", 3);
  EXPECT_FALSE(happen());
  EXPECT_TRUE(happen());
  Telegram.Garble("", 3);
  EXPECT_FALSE(happen());
  EXPECT_TRUE(happen());
  // Of four events two failed, and those are not counted.
  EXPECT_THAT(Anna.Read(), HasSubstr("repeated 2×"));
}

TEST_F(MessengerTest, AnswersAndCaptionsAreCutToWhatTelegramTakes) {
  EXPECT_TRUE(messenger_.Document(ToMe, {.Name = "x.db", .Bytes = "data"}, Bold(std::string(2000, '&'))));
  // Each ampersand is sent as an escape but counts as one of the 1024 characters that a caption
  // may have.
  EXPECT_EQ(Anna.Posts().back().Content.Text, std::string(1024, '&'));
  EXPECT_FALSE(messenger_.Document(ToMe, {.Name = "x.db"}, Html("empty")));

  const std::string query = Anna.SendPress("data");
  messenger_.Answer({.Id = query}, std::string(300, 'x'));
  EXPECT_EQ(Telegram.AnswerTo(query), std::string(200, 'x'));
}

TEST_F(MessengerTest, AFileThatCantBeSentIsNamedWithTheReason) {
  Telegram.Garble(
      test::HttpAnswer(R"({"ok":false,"error_code":413,"description":"Request Entity Too Large"})"), 1);
  // Only the file is refused. The message that takes its place names it, gives Telegram's reason
  // and keeps the caption.
  EXPECT_FALSE(messenger_.Document(ToMe, {.Name = "x.db", .Bytes = "data"}, Bold("Backup")));
  EXPECT_EQ(Anna.Read(), "❗ x.db could not be sent: Request Entity Too Large\n\nBackup\n[🙈 Hide]\n");
}

TEST_F(MessengerTest, ThePickerTellsWhomTheUserChose) {
  messenger_.Send(ToMe, Html("Who?"), UserPicker{.RequestId = 7, .PickLabel = "Pick", .CloseLabel = "Close"});
  Anna.Pick(55);
  const Updates updates = Api->GetUpdates({}, 0, 0s).value();
  const auto picked = std::get<Message>(updates.List.back()).Picked;
  ASSERT_TRUE(picked);
  EXPECT_EQ(picked->RequestId, 7);
  EXPECT_THAT(picked->Ids, ElementsAre(55));
  messenger_.ClosePicker(ToMe, Html("Saved"));

  const std::string before = Anna.Read();
  Requests.clear();
  // Telegram removes a keyboard only through a message, so one is sent, but the chat must look as
  // before.
  messenger_.DropPicker(ToMe);
  EXPECT_THAT(Requests.front().Body, HasSubstr("remove_keyboard"));
  EXPECT_EQ(Anna.Read(), before);
  EXPECT_THAT(Telegram.Refusals(), IsEmpty());
}

TEST_F(MessengerTest, BeginsNoWaitThatItHasNoPatienceFor) {
  // A client isn't kept waiting for 40 s: the call fails at once with MustWait and without a
  // pause. After 15 s have passed, the remaining 25 s are within its patience.
  const Recipient client{Me, Patience::Client};
  Telegram.Flood(40s);
  EXPECT_EQ(messenger_.Send(client, Html("text")), 0);
  EXPECT_TRUE(messenger_.Deliver(client, Html("text")).error().Is(MustWait));
  EXPECT_THAT(Pauses, IsEmpty());
  Telegram.Skip(15s);
  EXPECT_NE(messenger_.Send(client, Html("text")), 0);
}

}  // namespace
