/*
 * Checks that a chat has one screen, a picture with a caption and buttons, which is edited in
 * place from step to step. The tests call Screens directly and read the result from Anna's side of
 * the fake Telegram. Which message is the screen is kept in a ScreenMemory that outlives the
 * Screens object, so a restarted bot goes on with the same message. Further tests cover messages
 * that can't be edited or deleted, pages of long texts, uploads, and steps that come at the same
 * time.
 */
#include "notify/telegram/chat/screens.h"

#include <gmock/gmock.h>

#include "notify/telegram/chat/chat_fixture.h"
#include "notify/telegram/chat/pictures.h"

namespace {

using namespace notify::telegram;
using namespace std::chrono_literals;
using testing::Each;
using testing::HasSubstr;
using testing::IsEmpty;

class ScreensTest : public test::TelegramTest {
 protected:
  ScreensTest() {
    // A bot may write only to somebody who has written to it. The message is deleted so that the
    // screen is the first post in the chat.
    Anna.Delete(Anna.Say("/start"));
    Restart();
  }

  void Restart(const BotApi* api = nullptr) {
    // The old screens refer to the old messenger, so they must go before it is replaced. The
    // memory and the notices stay, as they do for a bot that starts again.
    screens_.reset();
    messenger_.emplace(Context(), Messenger::Sources{.Api = api ? *api : *Api,
                                                     .Texts = Texts,
                                                     .Notices = notices_,
                                                     .Clock = [this] { return Now.load(); }});
    screens_.emplace(Context(), Screens::Sources{.Api = api ? *api : *Api,
                                                 .Texts = Texts,
                                                 .Messenger = *messenger_,
                                                 .Memory = memory_,
                                                 .Clock = [this] { return Now.load(); }});
    screens_->ResolveArt();
  }

  // Delivers a press and lets the screens answer it.
  void turn(const std::string& label, int step) {
    // The label is only checked to be on the screen; the step alone decides where the page goes.
    const auto before = Anna.Read();
    EXPECT_THAT(before, HasSubstr("[" + label + "]"));
    screens_->TurnPage(ToMe, step);
  }

  // The order matters at the end: the screens are destroyed first, then the messenger, then the
  // notices and the memory they refer to.
  LiveNotices notices_;
  ScreenMemory memory_;
  std::optional<Messenger> messenger_;
  std::optional<Screens> screens_;
};

TEST_F(ScreensTest, EveryStepChangesTheSameMessage) {
  screens_->Show(ToMe, {.Kind = ScreenKind::Client, .Text = Html("<anna>")});
  const std::int64_t first = Anna.Posts().at(0).Id;
  EXPECT_EQ(Anna.Read(), "(picture) Panel › Client\n<anna>\n[⬅️ Back]\n");
  EXPECT_EQ(Anna.Picture(), DarkTile());

  screens_->Show(
      ToMe,
      {.Kind = ScreenKind::Main, .Text = Html("menu"), .Rows = {{{.Label = "Up", .Data = "cat:server"}}}});
  // The same screen again must leave the message as it is and not lead to a second one.
  screens_->Show(
      ToMe,
      {.Kind = ScreenKind::Main, .Text = Html("menu"), .Rows = {{{.Label = "Up", .Data = "cat:server"}}}});
  Restart();
  // The home screen drops the button that leads to itself, with its row, and gets no Back button.
  screens_->Show(ToMe, {.Text = Html("home"),
                        .Rows = {{{.Label = "Home", .Data = "home"}}, {{.Label = "Links", .Data = "links"}}},
                        .IsHome = true});
  EXPECT_EQ(Anna.Read(), "(picture) Panel › Main\nhome\n[Links]\n");
  EXPECT_EQ(Anna.Posts().at(0).Id, first);
}

TEST_F(ScreensTest, AScreenThatWasDeletedComesAnew) {
  screens_->Show(ToMe, {.Text = Html("one")});
  Anna.Delete(Anna.Posts().at(0).Id);
  screens_->Show(ToMe, {.Text = Html("two")});
  ASSERT_EQ(Anna.Posts().size(), 1u);

  // A message that can't be changed any more makes room.
  Anna.Block();
  // Anna has blocked the bot, so this screen doesn't reach her. Her next message is deleted at
  // once, which leaves only the bot's own posts to compare.
  screens_->Show(ToMe, {.Text = Html("lost")});
  Anna.Delete(Anna.Say("back"));
  screens_->Show(ToMe, {.Text = Html("three")});
  EXPECT_EQ(Anna.Read(), "(picture) Panel › Main\nthree\n[⬅️ Back]\n");

  screens_->Close(ToMe);
  EXPECT_EQ(Anna.Read(), "");
  screens_->Show(ToMe, {.Text = Html("four")});
  screens_->Hide(ToMe, {.Id = Anna.SendPress("hide"), .Source = {.Id = Anna.Posts().at(0).Id, .Chat = Me}});
  EXPECT_EQ(Anna.Read(), "");
}

TEST_F(ScreensTest, AMessageTooOldToBeDeletedLosesItsButtons) {
  const auto id = Api->SendMessage({}, Me, Html("news"), ButtonRows{{{.Label = "Hide", .Data = "hide"}}});
  // Telegram lets a bot delete its messages for 48 hours. After 49 the text has to stay, and only
  // the button goes.
  Telegram.Skip(std::chrono::hours(49));
  screens_->Hide(ToMe, {.Id = Anna.SendPress("hide"), .Source = {.Id = id.value(), .Chat = Me}});
  EXPECT_EQ(Anna.Read(), "news\n");
}

TEST_F(ScreensTest, LongTextsHavePages) {
  Html text;
  // Without markup these lines have 10 * 4 + 90 * 5 + 200 * 6 = 1690 characters, more than the
  // 1024 that Telegram allows in the caption of a picture.
  for (int i = 0; i < 300; ++i) text += Code(fmt::format("<{}>", i)) + Html("\n");
  screens_->Show(ToMe, {.Kind = ScreenKind::Links, .Text = text});
  EXPECT_THAT(Anna.Read(), HasSubstr("[⬅️ Back]\n[·][Page 1 of "));
  // On the first page a dot stands where the way back would be, and a step back changes nothing.
  turn("·", -1);
  EXPECT_THAT(Anna.Read(), HasSubstr("<0>"));

  std::string seen;
  // Twenty steps go beyond the last page. The steps too many must stay there and make no call that
  // Telegram refuses.
  for (int page = 0; page < 20; ++page) {
    seen += Anna.Read();
    screens_->TurnPage(ToMe, 1);
  }
  // Each line has to turn up whole on some page, so none may be lost or cut where a page ends.
  for (int i = 0; i < 300; ++i) EXPECT_THAT(seen, HasSubstr(fmt::format("<{}>", i)));
  EXPECT_THAT(Anna.Read(), HasSubstr("[‹]"));
  EXPECT_THAT(Telegram.Refusals(), IsEmpty());
}

TEST_F(ScreensTest, ThePictureIsUploadedOnceForEachBot) {
  const auto uploads = [&] {
    // A request with a form carries the picture itself. Two chats and one upload show that the
    // second screen used the file again.
    return std::ranges::count_if(Requests, [](const net::Request& request) { return !request.Form.empty(); });
  };
  test::Person& ben = Telegram.Meet(43, "Ben");
  ben.Say("/start");
  screens_->Show(ToMe, {.Text = Html("one")});
  screens_->Show({43}, {.Kind = ScreenKind::Links, .Text = Html("two")});
  EXPECT_EQ(uploads(), 1);

  Telegram.SetAvatar("avatar");
  screens_->ResolveArt();
  screens_->Show(ToMe, {.Text = Html("three")});
  EXPECT_EQ(Anna.Picture(), "avatar");

  // As after a change of the bot's token.
  Telegram.SetAvatar("");
  Telegram.ForgetFiles();
  Requests.clear();
  // ResolveArt isn't called here, so Show itself has to notice that the avatar is gone and fall
  // back to the tile.
  screens_->Show(ToMe, {.Text = Html("four")});
  screens_->Show({43}, {.Text = Html("five")});
  EXPECT_EQ(Anna.Picture(), DarkTile());
}

TEST_F(ScreensTest, AQrSheetIsSeenByItsOwnerOnly) {
  const std::string sheet = DrawQrSheet(Texts, {{.Content = "https://secret"}})->Picture;
  // Long enough for a second page, on which the sheet must still be seen. The next screen must not
  // keep it, as its codes give access.
  Html text(std::string(3000, 'x'));
  screens_->Show(ToMe, {.Kind = ScreenKind::Qr, .Text = text, .Picture = sheet});
  EXPECT_EQ(Anna.Picture(), sheet);
  screens_->TurnPage(ToMe, 1);
  EXPECT_EQ(Anna.Picture(), sheet);
  screens_->Show(ToMe, {.Text = Html("home")});
  EXPECT_EQ(Anna.Picture(), DarkTile());
}

TEST_F(ScreensTest, StepsOfOneChatFollowEachOther) {
  std::vector<std::jthread> presses;
  for (int i = 0; i < 8; ++i)
    presses.emplace_back([&, i] { screens_->Show(ToMe, {.Text = Html(std::to_string(i))}); });
  // Clearing the list joins the threads. If the steps ran side by side, several could find no
  // screen yet and each send one.
  presses.clear();
  EXPECT_EQ(Anna.Posts().size(), 1u);
  EXPECT_THAT(Telegram.Refusals(), IsEmpty());
}

}  // namespace
