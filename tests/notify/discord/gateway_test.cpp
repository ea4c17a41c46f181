/*
 * Runs the gateway client against the loopback Discord and checks when it identifies, answers,
 * reconnects and gives up. What the client sends to the gateway comes back through NextSignal, and
 * the commands it hands on come back through NextAnswer. Both wait for the event itself, so the
 * tests need no fixed delays and fail with "nothing" if it doesn't come.
 */
#include "notify/discord/gateway.h"

#include <gmock/gmock.h>

#include "base/logging/logger.h"
#include "notify/discord/discord_fixture.h"
#include "notify/settings_fixture.h"

namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;

class GatewayTest : public testing::Test {
 protected:
  // The pause of 1 ms keeps reconnecting quick, while the long pause of 1 h outlasts each wait
  // here: a client that takes it too early fails the test.
  notify::GatewayClient NewClient(std::chrono::milliseconds pause = 1ms) {
    return {stored.Settings,
            {.IsCommand = [](const notify::DiscordMessage& message) { return message.Content != "chat"; },
             .Answer =
                 [this](const Context&, const notify::DiscordMessage& message) {
                   const std::lock_guard lock(mutex);
                   answered.push_back(message.AuthorID + ": " + message.Content);
                   changed.notify_all();
                 },
             .Proxy = [] { return ""; }},
            {.Url = discord.Gateway(), .Pause = pause, .LongPause = 1h}};
  }

  std::string NextAnswer() {
    std::unique_lock lock(mutex);
    if (!changed.wait_for(lock, 30s, [&] { return !answered.empty(); })) return "nothing";
    const std::string first = answered.front();
    answered.erase(answered.begin());
    return first;
  }

  static void WaitForEnd(const notify::GatewayClient& client) {
    // A failed ASSERT leaves this function but not the test that called it.
    const Context patience = Context().WithTimeout(30s);
    while (client.IsRunning()) ASSERT_TRUE(patience.Sleep(1ms));
  }

  // Guards answered, which the client's callback fills while the test waits. Clients are local to
  // the tests, so they are gone before the members that their callbacks use.
  std::mutex mutex;
  std::condition_variable changed;
  std::vector<std::string> answered;
  test::Discord discord;
  test::StoredSettings stored{{{"discordBotEnable", "true"}, {"discordBotToken", "Bot token"}}};
};

TEST_F(GatewayTest, HandsOnCommandsAndKeepsTheConnection) {
  notify::GatewayClient client = NewClient();
  client.Start();
  // A second Start must not open a second connection, which would show as another "identify"
  // below.
  client.Start();
  EXPECT_EQ(discord.NextSignal(), "identify");
  discord.SendToPanel({{"op", 1}});
  EXPECT_EQ(discord.NextSignal(), "heartbeat null");
  // A large event of a kind the client has no use for must not end the session. Its number 6 is
  // followed by 1 and 2 from Say, so the heartbeat of 2 below shows that the last number counts,
  // not the highest.
  discord.SendToPanel({{"op", 0}, {"t", "GUILD_CREATE"}, {"s", 6}, {"d", std::string(1 << 20, 'x')}});
  discord.SendToPanel({{"op", 99}});
  discord.Say("5", "chat");
  discord.Say("5", "!status");
  EXPECT_EQ(NextAnswer(), "5: !status");
  discord.SendToPanel({{"op", 1}});
  EXPECT_EQ(discord.NextSignal(), "heartbeat 2");
  client.Stop();
  EXPECT_FALSE(client.IsRunning());
}

TEST_F(GatewayTest, LeavesADeadConnection) {
  // Heartbeats fall due every 10 ms and none is acknowledged, so the client has to drop the
  // connection when the second is due and identify anew.
  discord.Interval = 10;
  discord.Acknowledges = false;
  notify::GatewayClient client = NewClient();
  client.Start();
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(discord.NextSignal(), "identify");
    EXPECT_EQ(discord.NextSignal(), "heartbeat null");  // and no second one
  }
}

TEST_F(GatewayTest, ConnectsAgainAndGoesOnCounting) {
  notify::GatewayClient client = NewClient();
  client.Start();
  EXPECT_EQ(discord.NextSignal(), "identify");
  discord.Say("5", "!status");
  EXPECT_EQ(NextAnswer(), "5: !status");
  discord.Close(1000);
  EXPECT_EQ(discord.NextSignal(), "identify");
  // The new connection has brought no numbered event yet, so the 1 was kept from the old one.
  discord.SendToPanel({{"op", 1}});
  EXPECT_EQ(discord.NextSignal(), "heartbeat 1");
}

TEST_F(GatewayTest, BeginsAgainWhenDiscordHasNotTakenItOrAsksForIt) {
  // The first two identities are turned down and the third is taken, which makes the three signals
  // below.
  discord.Invalidates = 2;
  notify::GatewayClient client = NewClient();
  client.Start();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(discord.NextSignal(), "identify");
  discord.Say("5", "!status");
  EXPECT_EQ(NextAnswer(), "5: !status");
  discord.SendToPanel({{"op", 7}, {"d", nullptr}});
  EXPECT_EQ(discord.NextSignal(), "identify");
}

TEST_F(GatewayTest, LeavesTheOldConnectionBeforeThePause) {
  discord.Invalidates = 1;
  // With an hour's pause the client can't reconnect during the test, so IsLeft succeeds only if
  // the old connection is closed before the pause begins.
  notify::GatewayClient client = NewClient(1h);
  client.Start();
  EXPECT_EQ(discord.NextSignal(), "identify");
  EXPECT_TRUE(discord.IsLeft());
}

TEST_F(GatewayTest, GivesUpWhenTheBotIsRefusedUntilItIsStartedAgain) {
  stored.Set({{"discordBotToken", "wrong"}});
  notify::GatewayClient client = NewClient();
  client.Start();
  EXPECT_EQ(discord.NextSignal(), "stranger");
  WaitForEnd(client);
  EXPECT_THAT(logger::GetLogs(10, "warning"), Contains(HasSubstr("Discord Gateway closed for good: ")));
  // Here the token is stored without "Bot ", yet the gateway must receive "Bot token", the same as
  // from the fixture's stored form.
  stored.Set({{"discordBotToken", "token"}});
  client.Start();
  EXPECT_EQ(discord.NextSignal(), "identify");
  // Code 4000 alone leads to a reconnect, so it is the changed setting that ends the client.
  stored.Set({{"discordBotEnable", "false"}});
  discord.Close(4000);
  WaitForEnd(client);
}

TEST_F(GatewayTest, SurvivesSettingsThatCantBeRead) {
  notify::GatewayClient client = NewClient();
  client.Start();
  EXPECT_EQ(discord.NextSignal(), "identify");
  // A value that can't be read must not pass for "false", or the bot would stay away after the
  // next close.
  stored.Set({{"discordBotEnable", "neither true nor false"}});
  discord.Close(1000);
  EXPECT_EQ(discord.NextSignal(), "identify");
}

TEST_F(GatewayTest, DoesNotUseUpItsIdentifications) {
  discord.RefusesWith = 4000;  // ends each session without being final
  notify::GatewayClient client = NewClient();
  client.Start();
  for (int i = 0; i < 10; ++i) EXPECT_EQ(discord.NextSignal(), "identify");
  const Context patience = Context().WithTimeout(30s);
  // The hour is LongPause: after so many short sessions the client has left the pause of 1 ms.
  while (!logger::GetLogs(1, "warning").front().contains("reconnecting in 1h0m0s"))
    ASSERT_TRUE(patience.Sleep(1ms));
}

TEST_F(GatewayTest, StopsAtOnceWhereverTheGatewayIsSilent) {
  test::SmallServer silent([&](test::Peer& peer) {
    test::OpenWebSocket(peer);
    {
      const std::lock_guard lock(mutex);
      answered.push_back("connected");
      changed.notify_all();
    }
    // Keeps the connection open without a greeting, so Stop has to break off a read that would get
    // nothing.
    peer.Read(1 << 20);
  });
  notify::GatewayClient client(stored.Settings, {.IsCommand = {}, .Answer = {}, .Proxy = [] { return ""; }},
                               {.Url = fmt::format("ws://127.0.0.1:{}/", silent.Port())});
  client.Start();
  EXPECT_EQ(NextAnswer(), "connected");
  client.Stop();
}

}  // namespace
