// MTProto inbounds on a whole panel.
#include <gmock/gmock.h>

#include "app/open_page.h"
#include "db/record.h"
#include "servers/mtproto/proxy/serve.h"
#include "servers/mtproto/proxy/telegram_fixture.h"
#include "servers/mtproto/servers.h"
#include "store/inbounds/rows.h"
#include "support/own_command.h"
#include "support/ports.h"
#include "support/standin_mtg.h"

namespace {

using testing::IsEmpty;

// Stands in for the panel's executable.
const test::OwnCommand serve(servers::mtproto::ServeCommand, [](const std::string& file) {
  // Whatever Serve returns counts as a failure: its text goes to the standard error and the
  // command returns 1.
  fmt::print(stderr, "{}\n", servers::mtproto::Serve(file).Text);
  return 1;
});

// Gives each test a panel with one MTProto inbound and two clients. Ann may use 100 bytes; Ben has
// a quota of 0, which doesn't limit him.
class MtprotoPanelTest : public test::PanelTest {
 protected:
  using App = std::unique_ptr<test::TelegramApp>;

  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "needs root, to make a network";
    PanelTest::SetUp();
    // A skip inside the base's SetUp only returns from that function, so it has to be asked for
    // here before the rest is built.
    if (IsSkipped()) return;
    telegram_.emplace();
    const auto variables = FreshVariables();
    bin_ = variables.at("TOLVI_BIN_FOLDER");
    panel_ = &StartPanel(variables);
    inboundId_ = succeed("/inbounds/add", {{"enable", true},
                                           {"listen", "127.0.0.1"},
                                           {"port", port_},
                                           {"protocol", "mtproto"},
                                           {"settings", {{"fakeTlsDomain", "a.example"}}}})
                     .at("obj")
                     .at("id")
                     .to_number<std::int64_t>();
    for (const char* email : {"ann", "ben"})
      succeed("/clients/add",
              {{"client", {{"email", email}, {"totalGB", *email == 'a' ? 100 : 0}, {"enable", true}}},
               {"inboundIds", json::array{inboundId_}}});
  }

  // A refusal marks the test as failed but doesn't stop it: the answer is returned all the same.
  json::object succeed(const std::string& path, const json::object& body) const {
    json::object answer = panel_->Post(path, body);
    EXPECT_EQ(answer.at("success"), true) << path << answer;
    return answer;
  }

  wiring::Wings& wings() const { return panel_->Panel->Wings; }
  Inbound inbound() const { return store::GetInbound(wings().Storage.Database, inboundId_).value(); }
  ClientTraffic row(const std::string& email) const {
    return db::First<ClientTraffic>(wings().Storage.Database, "WHERE email = ?", email).value();
  }

  // With the secret that the panel has made.
  App connect(const std::string& email) const {
    const json::object settings = ParseJsonObject(inbound().Settings.Text).value();
    for (const json::value& client : Elements(settings, "clients"))
      if (FindText(client, "email") == email)
        return std::make_unique<test::TelegramApp>(port_, std::string(FindText(client, "secret")));
    // The helper say would dereference this null, so a test must name a client that the inbound's
    // settings hold.
    return nullptr;
  }

  static std::string say(const App& app, const std::string& text) { return app->Say(text); }

  std::optional<test::DataCentres> telegram_;
  std::string bin_;
  const std::int64_t port_ = test::FreePort();
  test::RunningPanel* panel_ = nullptr;
  std::int64_t inboundId_ = 0;
};

TEST_P(MtprotoPanelTest, TheStatusSaysWhyAnInboundIsNotServed) {
  const auto unserved = [&] { return wings().Host.Monitor.CurrentStatus().Xray.LeftOut; };
  EXPECT_THAT(unserved(), IsEmpty());
  // The failing program is put in place before the update, so that the panel meets it when it
  // tries to serve the inbound on the new port.
  test::InstallMtg(bin_, "--fails");
  succeed("/inbounds/update/" + std::to_string(inboundId_), {{"enable", true},
                                                             {"listen", "127.0.0.1"},
                                                             {"port", test::FreePort()},
                                                             {"protocol", "mtproto"},
                                                             {"settings", inbound().Settings.Text}});
  ASSERT_EQ(unserved().size(), 1U);
  EXPECT_EQ(unserved()[0].Tag, inbound().Tag);
  EXPECT_THAT(unserved()[0].Reason, testing::HasSubstr("out of order"));
}

TEST_P(MtprotoPanelTest, AClientIsCountedAndCutOffAtItsQuotaWhileAnotherGoesOn) {
  const App ann = connect("ann");
  const App ben = connect("ben");
  // The text comes back, so one exchange is 50 bytes up and 50 down: 100 in all, which is exactly
  // Ann's quota.
  const std::string text(50, 'x');
  EXPECT_EQ(say(ann, text) + say(ben, text), text + text);
  // Counts the traffic now, so that the checks below needn't wait for it.
  for (changes::ServerTraffic& servers : wings().Traffic.OwnServers) servers.Run();
  // One direction of each client: 50 + 50.
  EXPECT_EQ(row("ann").Up + row("ben").Down, 100);
  EXPECT_FALSE(row("ann").Enable);
  // Two clients with 100 bytes each.
  EXPECT_EQ(inbound().Up + inbound().Down, 200);
  // Ann's open connection is dead, and a new one with her secret gets no answer either, while
  // Ben's old connection still works.
  EXPECT_EQ(say(ann, text), "");
  EXPECT_EQ(say(connect("ann"), text), "");
  EXPECT_EQ(say(ben, text), text);

  succeed("/clients/resetTraffic/ann", {});
  // Ann needs a new connection, as her first was cut. Ben still uses the one from the start.
  EXPECT_EQ(say(connect("ann"), text), text);
  EXPECT_EQ(say(ben, text), text);
}

TEST_P(MtprotoPanelTest, OpenPagesOfALargePanelSeeItsClientsUse) {
  std::vector<ClientTraffic> crowd(5000);
  // The crowd's emails are 0 to 4999, so none of them clashes with ann or ben.
  for (std::size_t i = 0; i < crowd.size(); ++i) crowd[i].Email = std::to_string(i);
  ASSERT_TRUE(db::InsertAll(wings().Storage.Database, crowd));
  test::OpenPage page(*panel_);
  const App ben = connect("ben");
  EXPECT_EQ(say(ben, "hello"), "hello");
  json::value stats = page.Next("client_stats");
  while (!stats.as_object().contains("clients")) stats = page.Next("client_stats");
  // Only the client with new traffic is in the message, not the crowd.
  ASSERT_EQ(stats.at("clients").as_array().size(), 1);
  EXPECT_EQ(stats.at("clients").at(0).at("email"), "ben");
}

TEST_P(MtprotoPanelTest, ThePanelsEndEndsTheProcessesAndChargesTheirLastTraffic) {
  const App ben = connect("ben");
  EXPECT_EQ(say(ben, "hello"), "hello");
  EXPECT_FALSE(test::MtgProcesses(bin_).empty());
  // The test doesn't run the counting itself, so the 5 bytes of hello must have reached the
  // database by the time the panel has closed.
  panel_->Panel.reset();
  EXPECT_THAT(test::MtgProcesses(bin_), IsEmpty());
  // The same environment leads to the same database, and row can only read it through an open
  // panel.
  panel_->Panel = app::Panel::Open(panel_->Environment, {}).value();
  EXPECT_EQ(row("ben").Up, 5);
}

// GoogleTest doesn't run a TEST_P case until its suite is instantiated.
TEST_ON_BOTH_ENGINES(MtprotoPanelTest);

}  // namespace
