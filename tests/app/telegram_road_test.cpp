// The life of a client, as its admin and its owner see it in Telegram.
#include <regex>

#include "app/telegram_fixture.h"
#include "store/directory/rows.h"
#include "store/traffic/rows.h"

namespace {

using testing::HasSubstr;

class TelegramRoadTest : public test::TelegramPanelTest {
 protected:
  static std::string find(const test::Person& person, const std::string& pattern) {
    const std::string chat = person.Read();
    std::smatch found;
    return std::regex_search(chat, found, std::regex(pattern)) ? found[1].str() : "";
  }

  std::string backup() const {
    std::string bytes;
    Telegram.Until([&] {
      for (const test::TelegramPost& post : Anna.Posts())
        if (post.Document && post.Document->Name != "config.json") bytes = post.Document->Bytes;
      return !bytes.empty();
    });
    return bytes;
  }
};

TEST_P(TelegramRoadTest, FromTheWizardToTheBackup) {
  AddInbound("home");
  Anna.Say("/start");
  Anna.Press("👥 Clients");
  Anna.Press("➕ Add Client");
  Anna.Press("📧 Change Email");
  Anna.Say("ben");
  Anna.WaitFor("Email: ben\n");
  Anna.Press("🔌 Attached Inbounds: 0");
  Anna.Press("☐ home (vless)");
  Anna.Press("✅ Done");
  Anna.Press("🚧 Traffic Limit");
  Anna.Press("5 GB");
  EXPECT_EQ(Anna.Press("✅ Add Enabled"), "✅ Operation successful!");

  Anna.Press("🔗 Invite Link");
  Anna.WaitFor("?start=");
  Ben.Say("/start " + find(Anna, R"(\?start=(\S+))"));
  Ben.WaitFor("linked to: ben");
  Ben.Press("🔗 Links");
  Ben.WaitFor("Subscription: ");
  const std::string path = find(Ben, R"(Subscription: https?://[^/]+(\S+))");
  EXPECT_EQ(test::Ask(Panel->SubPort, "GET " + path).Status, 200) << path;
  const std::string shared = Ben.Picture();
  Ben.Press("🔳 QR code");
  Ben.WaitFor("QR codes:");
  EXPECT_NE(Ben.Picture(), shared);

  wiring::Wings& wings = Wings();
  ASSERT_TRUE(wings.Changes.ClientResets.UpdateClientTrafficByEmail("ben", 1 << 20, 4'800'000'000));
  Save({{"trafficDiff", 1}, {"tgRunTime", "@every 2s"}});
  ASSERT_TRUE(Panel->Panel->Restart());
  Anna.WaitFor("Scheduled Reports: @every 2s");
  Ben.WaitFor("Deplete Soon: 1");

  Anna.Say("/usage ben");
  Anna.Press("📈 Reset Traffic");
  Anna.Press("❌ Cancel Reset");
  EXPECT_EQ(store::GetClientTrafficByEmail(Wings().Storage.Database, "ben", 0).value()->Up, 1 << 20);
  Anna.Press("🚧 Traffic Limit");
  Anna.Press("🔢 Custom");
  Anna.Press("5");
  Anna.WaitFor("Confirm: 5]");
  Anna.Press("0");
  EXPECT_EQ(Anna.Press("✅ Confirm: 50"), "✅ ben: Traffic limit changed.");

  Anna.Say("/broadcast");
  Anna.WaitFor("Send the message for all clients");
  Anna.Say("More traffic for everybody!");
  Anna.Press("📨 Send");
  Ben.WaitFor("More traffic for everybody!");

  EXPECT_EQ(test::Ask(Panel->Port, "POST /panel/api/backuptotgbot", Panel->Authorization).Status, 200);
  const test::RunningPanel& other = StartPanel(On(GetParam()));
  const test::Answer imported = test::Ask(
      other.Port, "POST /panel/api/server/importDB",
      other.Authorization + "Content-Type: multipart/form-data; boundary=mark\r\n",
      "--mark\r\nContent-Disposition: form-data; name=db\r\n\r\n" + backup() +
          "\r\n--mark\r\nContent-Disposition: form-data; name=keepHostSettings\r\n\r\ntrue\r\n--mark--");
  EXPECT_THAT(imported.Body, HasSubstr(R"("success":true)"));
  const auto ben = store::GetRecordByEmail(other.Panel->Wings.Storage.Database, "ben");
  ASSERT_TRUE(ben) << ben.error().Text;
  EXPECT_EQ(ben->TotalGB, 50LL << 30);
  EXPECT_EQ(ben->TgID, Ben.Id);
  EXPECT_THAT(Telegram.Refusals(), testing::IsEmpty());
}

TEST_P(TelegramRoadTest, TheListOfWhoIsOnlineTellsWhereTheyAre) {
  AddInbound("home", {{"ben", Ben.Id}});
  const std::int64_t late = AddInbound("late");
  Succeed("/clients/ben/attach", {{"inboundIds", {late}}});
  Core->WaitFor("started");
  const auto comeOnline = [&] { Wings().Core.Xray.Online().SetNodeOnlineTree(1, {{"far", {"ben"}}}); };
  Anna.Say("/start");
  Anna.Press("🖥 Server");
  comeOnline();
  Anna.Press("🟢 Online Clients");
  Anna.WaitFor("• ben · home, late");
  Succeed(fmt::format("/inbounds/del/{}", late));
  comeOnline();
  Anna.Press("🔄 Refresh");
  Anna.WaitFor("• ben · home\n");
}

TEST_ON_BOTH_ENGINES(TelegramRoadTest);

}  // namespace
