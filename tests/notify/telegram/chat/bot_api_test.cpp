#include "notify/telegram/chat/bot_api.h"

#include <gmock/gmock.h>

#include "notify/telegram/chat/chat_fixture.h"
#include "notify/telegram/chat/pictures.h"
#include "support/warnings.h"

namespace {

using namespace notify::telegram;
using namespace std::chrono_literals;
using test::NewWarnings;
using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class BotApiTest : public test::TelegramTest {
 protected:
  // A bot can't write to a user who has never written to it, so Anna has to speak first.
  BotApiTest() { Anna.Say("/start"); }

  template <class T>
  static std::string errorOf(const Result<T>& result) {
    return result ? "no error" : result.error().Text;
  }
};

TEST_F(BotApiTest, MessagesAppearChangeAndGo) {
  const auto text = Api->SendMessage({}, Me, Bold("<Anna>"), ButtonRows{{{.Label = "Hide", .Data = "hide"}}});
  const auto photo = Api->SendPhoto({}, Me, {.Name = "a.png", .Bytes = DarkTile()}, Html("caption"));
  const auto document = Api->SendDocument({}, Me, {.Name = "x.db", .Bytes = "data"}, Html("backup"));
  ASSERT_TRUE(text && photo && document);
  EXPECT_EQ(Anna.Read(), "> /start\n<Anna>\n[Hide]\n(picture) caption\n(x.db) backup\n");

  EXPECT_TRUE(Api->EditText({}, Me, *text, Html("new")));
  // Names the picture by the id that its first sending returned, so its bytes needn't be uploaded
  // again.
  EXPECT_TRUE(Api->EditPhoto({}, Me, photo->Id, {.FileId = photo->PhotoId}, Html("next")));
  EXPECT_TRUE(Api->EditButtons({}, Me, *document, {{{.Label = "More", .Data = "more"}}}));
  EXPECT_EQ(Anna.Read(), "> /start\nnew\n(picture) next\n(x.db) backup\n[More]\n");

  EXPECT_TRUE(Api->Delete({}, Me, *text));
  // Gives one new id for each message copied; an empty list is no error and gives none.
  const auto copies = Api->Copy({}, {}, Me, Me, {photo->Id, *document});
  ASSERT_TRUE(copies) << errorOf(copies);
  EXPECT_EQ(copies->size(), 2u);
  EXPECT_EQ(Api->Copy({}, {}, Me, Me, {photo->Id})->size(), 1u);
  EXPECT_THAT(*Api->Copy({}, {}, Me, Me, {}), IsEmpty());
  EXPECT_THAT(Telegram.Refusals(), IsEmpty());
}

TEST_F(BotApiTest, CallersCanTellRefusalsApart) {
  const auto id = Api->SendMessage({}, Me, Html("text"));
  ASSERT_TRUE(id);
  EXPECT_TRUE(Api->EditText({}, Me, *id, Html("text")).error().Is(NothingModified));
  // A file id is good only for the bot that got it, so an unknown one has an error of its own.
  EXPECT_TRUE(Api->SendPhoto({}, Me, {.FileId = "of another bot"}, Html("")).error().Is(FileForgotten));
  Telegram.Meet(43, "Ben");
  // Ben never wrote to the bot, Anna has blocked it and 99 is nobody; callers get the same kind of
  // error for all three.
  EXPECT_TRUE(Api->SendMessage({}, 43, Html("text")).error().Is(UserUnreachable));
  Anna.Block();
  EXPECT_TRUE(Api->SendMessage({}, Me, Html("text")).error().Is(UserUnreachable));
  EXPECT_TRUE(Api->SendMessage({}, 99, Html("text")).error().Is(UserUnreachable));

  // This token has the right form, a number, a colon and 35 characters, so the client is made and
  // only the server refuses it. The malformed ones below are turned down by New itself.
  const auto stranger = Connect({.Token = "1:" + std::string(35, 'x')});
  EXPECT_TRUE(stranger->GetMe({}).error().Is(TokenRefused));
  for (const char* token : {"", "123", "a:12345678901234567890123456789012345", "1:short"})
    EXPECT_EQ(errorOf(BotApi::New({}, {.Token = token}, {})), "invalid token");
}

TEST_F(BotApiTest, WaitsAsLongAsTelegramDemands) {
  Telegram.Flood(7s);
  EXPECT_TRUE(Api->SendMessage({}, Me, Html("late")));
  EXPECT_THAT(Pauses, ElementsAre(7s));
  EXPECT_EQ(Telegram.ImpatientCalls(), 0);

  // A stop ends the waiting.
  Telegram.Flood(1h);
  const Context life;
  life.Cancel();
  EXPECT_FALSE(Api->SendMessage(life, Me, Html("never")));
}

TEST_F(BotApiTest, MessagesGoIntoTheTopicOfTheirGroup) {
  Telegram.MakeGroup(-7, {5});
  // The topic is looked up by chat: -7 has topic 5, while Anna's private chat has none and gets
  // the message as usual.
  const auto api = Connect({.Topics = {{-7, 5}}});
  EXPECT_TRUE(api->SendMessage({}, -7, Html("alarm")));
  EXPECT_TRUE(api->SendMessage({}, Me, Html("alarm")));
  EXPECT_EQ(Telegram.PostsIn(-7).at(0).Topic, 5);
}

TEST_F(BotApiTest, MessagesFollowAGroupThatBecomesASupergroup) {
  Telegram.MakeGroup(-1007);
  Telegram.Garble(
      test::HttpAnswer(R"({"ok":false,"error_code":400,"description":"Bad Request: group chat was )"
                       R"(upgraded to a supergroup chat","parameters":{"migrate_to_chat_id":-1007}})"),
      1);
  EXPECT_TRUE(Api->SendMessage({}, -7, Html("alarm")));
  EXPECT_EQ(Telegram.PostsIn(-1007).size(), 1u);
  EXPECT_THAT(NewWarnings(), Contains(HasSubstr("group -7 has become -1007")));
}

TEST_F(BotApiTest, NoErrorAndNoWarningHoldsTheToken) {
  Requests.clear();
  // No answer at all, a complete answer that isn't JSON, and a server error that quotes the token:
  // all three count as NoAnswer.
  for (const std::string& answer :
       {std::string(), std::string("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n<html"),
        test::HttpAnswer(R"({"ok":false,"error_code":500,"description":"/bot)" + Telegram.Token +
                         R"(/ failed"})")}) {
    Telegram.Garble(answer, 3);
    const auto me = Api->GetMe({});
    ASSERT_FALSE(me);
    EXPECT_TRUE(me.error().Is(NoAnswer)) << errorOf(me);
    EXPECT_THAT(errorOf(me), Not(HasSubstr("AAtest")));
    // Takes back the garbled answers that were not used up, or they would spoil the next round.
    Telegram.Garble("", 0);
  }
  // Three requests for the missing answer and one for each of the two others.
  EXPECT_EQ(Requests.size(), 5u);  // only the call without any answer is repeated
  EXPECT_THAT(NewWarnings(), Each(Not(HasSubstr("AAtest"))));
}

TEST_F(BotApiTest, PressesArriveWhateverOtherSoftwareAskedTelegramFor) {
  ASSERT_TRUE(Api->GetUpdates({}, 0, 0s));
  // Telegram keeps the list from an earlier call if none is given, so the client has to name the
  // kinds it needs.
  EXPECT_THAT(Requests.back().Body,
              HasSubstr(R"("allowed_updates":["message","callback_query","inline_query"])"));
}

TEST_F(BotApiTest, KeepsTheOperatorsServerWhenItsNameIsNotFound) {
  Requests.clear();
  // Names under .invalid never resolve. The request is noted before it is sent, so its address
  // shows that the client did not turn to the default server.
  EXPECT_FALSE(Connect({.Server = "http://bot-api.invalid:8081/"})->GetMe({}));
  EXPECT_THAT(Requests.back().Url, testing::StartsWith("http://bot-api.invalid:8081/bot"));

  // A proxy may find the name in a private network, so nothing is sent there.
  Requests.clear();
  const auto proxied = Connect({.Proxy = "socks5://127.0.0.1:1", .Server = "http://bot-api.invalid:8081/"});
  EXPECT_FALSE(proxied->GetMe({}));
  EXPECT_THAT(Requests, IsEmpty());
}

TEST_F(BotApiTest, UsesOnlyProxiesAndServersThatItMay) {
  Requests.clear();
  (void)Connect({.Proxy = "socks5://127.0.0.1:1", .Server = ""})->GetMe({});
  (void)Connect({.Proxy = "SOCKS5://127.0.0.1:1", .Server = "http://127.0.0.1:1/"})->GetMe({});
  // The first client keeps its proxy. The second has its scheme in capitals and a server on the
  // local machine; both are ignored with a warning, and it goes straight to the default server.
  EXPECT_EQ(Requests.front().Proxy, "socks5://127.0.0.1:1");
  EXPECT_EQ(Requests.back().Proxy, "");
  EXPECT_THAT(Requests.back().Url, HasSubstr(Telegram.Url() + "/bot"));
  EXPECT_THAT(
      NewWarnings(),
      AllOf(Contains(HasSubstr("Unsupported proxy scheme (want socks5:// or http(s)://), ignoring proxy")),
            Contains(HasSubstr("Invalid or blocked API server URL, using default: "))));
}

}  // namespace
