/*
 * Sends messages, files and alerts through the service to the loopback Discord, then compares what
 * arrived there or the error that came back. The service is built once per test and reads its
 * token and channel from the stored settings, so a test can change them between two sends.
 * Refusals come from the fixture's own checks and from Limit, which sets how many of the next
 * valid posts get 429.
 */
#include "notify/discord/service.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/json/json_members.h"
#include "model/events.h"
#include "notify/discord/discord_fixture.h"
#include "notify/settings_fixture.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// The first card of a message as text: its title and its fields.
std::string shown(const json::value& payload) {
  const json::value& card = FirstOf(payload, "embeds");
  std::string text(FindText(card, "title"));
  for (const json::value& field : Elements(card, "fields"))
    text += fmt::format("; {}: {}", FindText(field, "name"), FindText(field, "value"));
  return text;
}

class DiscordServiceTest : public testing::Test {
 protected:
  // Turns the result into text so that success and errors compare alike. The default patience of
  // zero means that a rate limit is reported at once and not waited out.
  std::string Send(const notify::MessagePayload& payload, std::chrono::milliseconds patience = {}) const {
    const auto sent = service.SendMessage({}, payload, patience);
    return sent ? "sent" : sent.error().Text;
  }

  test::Discord discord;
  // The spaces have to be trimmed, and the "Bot " must not be doubled, or the fixture answers 401
  // or 404.
  test::StoredSettings stored{{{"discordBotToken", " Bot token "}, {"discordChannelId", " 100 "}}};
  const web::Languages languages;
  const net::HttpClient http;
  // Declared last because it uses the members above, among them the port that discord has been
  // given.
  const notify::DiscordService service{{.Settings = stored.Settings,
                                        .Languages = languages,
                                        .Http = http,
                                        .Proxy = [] { return ""; },
                                        .Now = [] { return 1'769'855'709'250; },
                                        .Api = discord.Api()}};
};

TEST_F(DiscordServiceTest, PostsMessagesAndFiles) {
  EXPECT_EQ(Send({.Content = "hello"}), "sent");
  EXPECT_EQ(json::serialize(discord.NextMessage().Payload), R"({"content":"hello"})");

  const test::TemporaryFolder folder;
  // The first content looks like the start of a form boundary and has to arrive unchanged.
  ASSERT_TRUE(WriteFile(folder / "1", "a\r\n--b") && WriteFile(folder / "2", "{}"));
  const std::vector<notify::FileAttachment> files = {{"panel.db", folder / "1"},
                                                     {"config.json", folder / "2"}};
  // The first post gets 429, so the service has to wait 10 ms and send the form again with both
  // files.
  discord.Limit(1, 0.01);
  ASSERT_TRUE(service.SendMessageWithFiles({}, {.Content = "files"}, files));
  const auto message = discord.NextMessage();
  EXPECT_EQ(json::serialize(message.Payload), R"({"content":"files"})");
  EXPECT_THAT(message.Files, ElementsAre("panel.db: a\r\n--b", "config.json: {}"));

  ASSERT_TRUE(service.SendTest({}));
  const json::value test = discord.NextMessage().Payload;
  EXPECT_THAT(shown(test), StartsWith("korvo Discord Notification Test; Host: "));
  // This is the fixed Now of the fixture, with its 250 ms cut off.
  EXPECT_EQ(FirstOf(test, "embeds").at("timestamp"), "2026-01-31T10:35:09Z");
}

TEST_F(DiscordServiceTest, TellsWhatDiscordRefuses) {
  EXPECT_EQ(Send({}), "discord bad request (400): Cannot send an empty message");
  discord.Limit(1, 1.5);
  EXPECT_EQ(Send({.Content = "a"}), "discord rate limited (429): retry after 1.5s");
  // Such a wait has to be capped at 24 h before it is turned into a duration that can't hold it.
  // It is still longer than the patience of 5 s, so the error comes without waiting.
  discord.Limit(1, 1e300);
  EXPECT_THAT(Send({.Content = "a"}, 5s), StartsWith("discord rate limited (429): retry after 24h"));
  discord.Limit(1, 0.01);
  EXPECT_EQ(Send({.Content = "a"}, 5s), "sent");
  // Patience covers the waits together: each 10 ms would fit into 25 ms, but nine of them don't.
  // The next send works off the refusals that are left.
  discord.Limit(9, 0.01);
  EXPECT_EQ(Send({.Content = "a"}, 25ms), "discord rate limited (429): retry after 10ms");
  EXPECT_EQ(Send({.Content = "a"}, 5s), "sent");

  // The fixture compares the path up to the space behind it, so an ID that goes on after 100 finds
  // no channel.
  stored.Set({{"discordChannelId", "100/messages?"}});
  EXPECT_EQ(Send({.Content = "a"}), "discord not found (404): channel not found");
  stored.Set({{"discordChannelId", ""}});
  EXPECT_EQ(Send({.Content = "a"}), "discord channel id is not configured");
  stored.Set({{"discordBotToken", "other"}, {"discordChannelId", "100"}});
  EXPECT_EQ(Send({.Content = "a"}), "discord unauthorized (401): invalid bot token");
  // A token of nothing but spaces counts as missing.
  stored.Set({{"discordBotToken", " "}});
  EXPECT_EQ(Send({.Content = "a"}), "discord bot token is not configured");
}

TEST_F(DiscordServiceTest, ASilentServerEndsWithTheCaller) {
  // Reads the request and never answers, so the context's 50 ms have to end the call.
  test::SmallServer silent([](test::Peer& peer) { peer.Read(1 << 20); });
  const notify::DiscordService stuck({.Settings = stored.Settings,
                                      .Languages = languages,
                                      .Http = http,
                                      .Proxy = [] { return ""; },
                                      .Api = fmt::format("http://127.0.0.1:{}", silent.Port())});
  EXPECT_THAT(stuck.SendMessage(Context().WithTimeout(50ms), {.Content = "a"}).error().Text,
              EndsWith("context deadline exceeded"));  // a busy machine may not even have connected
}

TEST_F(DiscordServiceTest, AlertsTellTheirFacts) {
  const LoginEventData login{"ann", "192.0.2.1", "now", "fail", "invalid credentials"};
  // Each event stands with the card expected from it. The error of 2000 characters is cut to 1021
  // + 3 = 1024, the most a field's value may have. An empty error shows as "-", while an event
  // without data has no such field.
  const std::pair<Event, std::string> cases[] = {
      {{"node.down", "a", NodeHealthData{.XrayError = std::string(2000, 'x')}},
       "Node Down; Node: a; Error: " + std::string(1021, 'x') + "..."},
      {{"cpu.high", "", SystemMetricData{.Percent = 91.5}},
       "CPU Threshold Exceeded; Usage: 91.50%; Threshold: 80%"},
      {{"xray.crash", "", std::string()}, "Xray Core Crashed; Error: -"},
      {{"login.attempt", "192.0.2.1", login},
       "Login Failed; Username: ann; IP: 192.0.2.1; Reason: invalid credentials; Time: now"},
      {{"panel.copy", "a, b"},
       "Another server runs on a copy of this panel's database. Open the overview, and say which of the two "
       "shall lead these nodes: ; Node: a, b"},
      {{"node.down", "a"}, "Node Down; Node: a"},
  };
  // Supplies the 80% that the CPU card names as its threshold.
  const notify::EventFilter filter{.Thresholds = {{"cpu.high", 80}}};
  json::value last;
  // Takes copies, as the cases are const and the event still needs its time.
  for (auto [event, text] : cases) {
    event.Timestamp = 1'700'000'060'000;
    ASSERT_TRUE(notify::PostAlert({}, service, notify::AlertOf(event, filter).value()));
    last = discord.NextMessage().Payload;
    EXPECT_EQ(shown(last), text);
  }
  // The card bears the time of the event, 1'700'000'060 s, and not the service's Now.
  EXPECT_EQ(FirstOf(last, "embeds").at("timestamp"), "2023-11-14T22:14:20Z");
  EXPECT_THAT(std::string(FindText(At(FirstOf(last, "embeds"), "footer"), "text")), StartsWith("korvo • "));
}

}  // namespace
