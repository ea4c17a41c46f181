// What a whole panel tells its operator over mail and Discord, and what it is told there.
#include "wiring/notify.h"

#include <future>

#include <gmock/gmock.h>

#include "api/frame/hub.h"
#include "app/jobs.h"
#include "app/panel_fixture.h"
#include "base/json/json_members.h"
#include "notify/discord/discord_fixture.h"
#include "notify/mail/mail_fixture.h"
#include "runtime/node/home.h"
#include "support/ports.h"
#include "support/standin_core.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

class NotifyTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    auto variables = On(GetParam());
    variables["TOLVI_DISCORD_API"] = discord.Api();
    variables["TOLVI_DISCORD_GATEWAY"] = discord.Gateway();
    core.emplace(variables.at("TOLVI_BIN_FOLDER"));
    panel = &StartPanel(variables);
  }

  json::object Succeed(const std::string& path, const json::object& body = {}) const {
    json::object answer = panel->Post(path, body);
    EXPECT_EQ(answer.at("success"), true) << path << answer;
    return answer;
  }

  void MailCrashesTo(std::int64_t port) const {
    Succeed("/setting/update", {{"smtpEnable", true},
                                {"smtpHost", "127.0.0.1"},
                                {"smtpPort", port},
                                {"smtpFrom", "panel@example.org"},
                                {"smtpTo", "ann@example.org"},
                                {"smtpEnabledEvents", "xray.crash"}});
  }

  void TurnDiscordOn() {
    Succeed("/setting/update", {{"discordBotEnable", true},
                                {"discordBotToken", "token"},
                                {"discordChannelId", "100"},
                                {"discordAdminIds", "5, 7"},
                                {"discordEnabledEvents", "xray.crash"}});
    EXPECT_EQ(discord.NextSignal(), "identify");
  }

  // The next message as text: its content, or the title, description and fields of its first card.
  std::string Heard() {
    const json::value message = discord.NextMessage().Payload;
    const json::value& card = FirstOf(message, "embeds");
    std::string text = fmt::format("{}{}|{}", FindText(message, "content"), FindText(card, "title"),
                                   FindText(card, "description"));
    for (const json::value& field : Elements(card, "fields"))
      text += fmt::format("|{}: {}", FindText(field, "name"), FindText(field, "value"));
    return text;
  }

  std::string Ask(const std::string& command) {
    discord.Say("7", command);
    return Heard();
  }

  test::Discord discord;
  std::optional<test::StandinCore> core;
  test::RunningPanel* panel = nullptr;
};

TEST_P(NotifyTest, AKilledCoreRaisesTheSameAlarmOnEachChannel) {
  test::MailServer mail(test::MailServer::Plain);
  TurnDiscordOn();
  MailCrashesTo(mail.Port);
  const json::object tested = panel->Post("/setting/testSmtp", {});
  EXPECT_EQ(CompactJson(tested), R"({"success":true,"stage":"send","msg":"smtpTestSuccess"})");
  EXPECT_THAT(mail.Next().Headers, HasSubstr("[korvo] Test email"));
  Succeed("/setting/testDiscord");
  EXPECT_THAT(Heard(), StartsWith("korvo Discord Notification Test|"));

  core->WaitFor("started");
  core->Kill();
  EXPECT_THAT(mail.Next().Headers, HasSubstr("Xray CRASHED"));
  EXPECT_THAT(Heard(), StartsWith("Xray Core Crashed||Error: "));
}

TEST_P(NotifyTest, WhicheverEventsHeHasChosenTheOperatorIsAskedWhichOfTwoCopiesLeads) {
  TurnDiscordOn();
  wiring::Storage& storage = panel->Panel->Wings.Storage;
  ASSERT_TRUE(storage.Database.Execute(
      "INSERT INTO nodes(id, name, enable, status) VALUES(1, 'far', true, 'online')"));
  runtime::Leadership& original = panel->Panel->Wings.Runtime.Leadership;
  runtime::Leadership copy(storage.Database, storage.Writer,
                           runtime::HomeIn(panel->Environment.GetDBFolderPath()));
  copy.Hear(1, original.Claim(1));
  api::Hub hub(storage.Now);
  wiring::Notify notify(panel->Panel->Wings, panel->Panel->Outbox, panel->Panel->TelegramMemory,
                        panel->Panel->DiscordReport);
  const auto jobs = app::PeriodicJobs(*panel->Panel, hub, notify);
  original.Hear(1, copy.Claim(1));
  std::ranges::find(jobs, "who leads the nodes", &app::PeriodicJob::Name)->Run(Context());
  EXPECT_THAT(Heard(), AllOf(StartsWith("Another server runs on a copy"), HasSubstr("|Node: far")));
}

TEST_P(NotifyTest, AMailThatIsStuckHoldsUpNeitherDiscordNorARestart) {
  std::promise<void> connected, left;
  std::atomic<bool> isFirst = true;
  test::SmallServer silent([&](test::Peer& peer) {
    const bool counts = isFirst.exchange(false);  // afterwards the mail is tried again
    if (counts) connected.set_value();
    peer.Read(1);
    if (counts) left.set_value();
  });
  TurnDiscordOn();
  MailCrashesTo(silent.Port());
  core->WaitFor("started");
  core->Kill();
  connected.get_future().wait();
  EXPECT_THAT(Heard(), StartsWith("Xray Core Crashed"));
  ASSERT_TRUE(panel->Panel->Restart());
  EXPECT_EQ(left.get_future().wait_for(10s), std::future_status::ready);  // far below the mail's own limit
}

TEST_P(NotifyTest, AdminsGiveCommandsInDiscord) {
  const json::object ann{{"id", "b2c5a4f0-5a8b-4f4c-9d7e-0d2c1b3a4f5e"},
                         {"email", "Ann"},
                         {"subId", "sub-ann"},
                         {"enable", true}};
  const auto addInbound = [&](const char* remark, const json::array& clients) {
    return Succeed("/inbounds/add", {{"enable", true},
                                     {"remark", remark},
                                     {"port", test::FreePort()},
                                     {"protocol", "vless"},
                                     {"settings", {{"clients", clients}, {"decryption", "none"}}}})
        .at("obj")
        .at("id");
  };
  addInbound("home", {ann});
  const json::value late = addInbound("late", {});
  Succeed("/clients/Ann/attach", {{"inboundIds", {late}}});
  TurnDiscordOn();
  discord.Say("6", "!status");  // no admin
  discord.Say("7", "!status", "200");  // another channel
  discord.Say("7", "status");
  discord.Say("7", "! help");
  EXPECT_THAT(Ask("/START"), StartsWith("🤖 korvo Discord Bot Commands|"));
  EXPECT_THAT(Ask("!status"), HasSubstr("|Online Clients: 0|"));
  EXPECT_THAT(Ask("!usage"), HasSubstr("!usage <email>"));
  EXPECT_THAT(Ask("!usage ann please"), HasSubstr("\nInbound: **late** (Port "));
  Succeed("/inbounds/del/" + CompactJson(late));
  EXPECT_THAT(Ask("!usage ann please"), StartsWith("👤 Client Usage: Ann|Inbound: **home** (Port "));
  EXPECT_THAT(Ask("!usage bob"), HasSubstr("`bob` was not found"));
  EXPECT_THAT(Ask("!usage " + std::string(1990, 'x')), HasSubstr("xxx..."));  // more than Discord takes
  EXPECT_THAT(Ask("!inbounds"), HasSubstr("|📍 home: Protocol: `vless` | Port: `"));
  EXPECT_THAT(Ask("!restart"), HasSubstr("Restarting Xray core"));
  EXPECT_THAT(Heard(), HasSubstr("restarted successfully"));

  discord.Say("5", "!backup");
  const test::Discord::Message backup = discord.NextMessage();
  ASSERT_EQ(backup.Files.size(), 2);
  EXPECT_THAT(backup.Files[1], StartsWith("config.json: {"));
  discord.LargestRequest = 5000;
  EXPECT_THAT(Ask("!backup"), HasSubstr("Request entity too large"));

  Succeed("/setting/update", {{"discordBotBackup", true}});
  EXPECT_THAT(Ask("!report"),
              HasSubstr("|Inbounds: Total: 1 | Depleting: 0 | Disabled: 0|Clients: Total: 1 | Depleting: 0"));
  EXPECT_THAT(Heard(), HasSubstr("Request entity too large"));
  discord.LargestRequest = 10 << 20;
  Ask("!report");
  EXPECT_EQ(discord.NextMessage().Files.size(), 2);
}

TEST_P(NotifyTest, ChangedSettingsCountWithoutARestart) {
  TurnDiscordOn();
  discord.Close(4004);  // as if the token had been withdrawn
  Succeed("/setting/update", {{"discordBotToken", "new"}});
  EXPECT_EQ(discord.NextSignal(), "stranger");
  Succeed("/setting/update", {{"discordBotToken", "token"}});
  EXPECT_EQ(discord.NextSignal(), "identify");
  Succeed("/setting/update", {{"discordBotEnable", false}});
  EXPECT_TRUE(discord.IsLeft());
  Succeed("/setting/update", {{"discordBotEnable", true}});
  EXPECT_EQ(discord.NextSignal(), "identify");
  ASSERT_TRUE(panel->Panel->Restart());
  EXPECT_EQ(discord.NextSignal(), "identify");
}

TEST_ON_BOTH_ENGINES(NotifyTest);

}  // namespace
