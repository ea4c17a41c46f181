// Traffic on a whole panel, from the stand-in core's counters to the rows and the open pages.
#include <gmock/gmock.h>

#include "app/open_page.h"
#include "app/panel_fixture.h"
#include "db/record.h"
#include "support/ports.h"
#include "support/standin_core.h"

namespace {

using testing::ElementsAre;

class PanelTrafficTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    // A skip in the base class ends only its own SetUp(), so this one has to stop by itself.
    if (IsSkipped()) return;
    const auto variables = FreshVariables();
    core_.emplace(variables.at("TOLVI_BIN_FOLDER"));
    panel_ = &StartPanel(variables);
    const json::object inbound{{"enable", true},
                               {"port", test::FreePort()},
                               {"protocol", "vless"},
                               {"tag", "web"},
                               {"settings", {{"decryption", "none"}}}};
    inboundId_ = panel_->Post("/inbounds/add", inbound).at("obj").at("id");
  }

  void addClient(const json::object& client) {
    const auto answer =
        panel_->Post("/clients/add", {{"client", client}, {"inboundIds", json::array{inboundId_}}});
    EXPECT_EQ(answer.at("success"), true) << answer;
  }

  // Over a new connection of this client.
  void download(const std::string& email, std::int64_t bytes) {
    // The core may know a client by another name than the email. The name is looked up for each
    // download, so it follows renames and new configurations.
    downloadAs(wings().Core.Xray.Latest().Get()->Names->Of(email), bytes);
  }

  void downloadAs(const std::string& nameInCore, std::int64_t bytes) {
    // The same bytes pass three counters, of the user, the inbound and the outbound, so the three
    // kinds of rows can be checked against each other.
    for (const std::string& name :
         {"user>>>" + nameInCore, std::string("inbound>>>web"), std::string("outbound>>>direct")})
      core_->Flow(name + ">>>traffic>>>downlink", bytes);
  }

  wiring::Wings& wings() { return panel_->Panel->Wings; }
  db::Database& database() { return wings().Storage.Database; }
  void runJob() { wings().Traffic.CoreTraffic.Run(); }

  ClientTraffic row(const std::string& email) {
    return db::First<ClientTraffic>(database(), "WHERE email = ?", email).value();
  }

  void stopAndStartPanel() {
    // The old panel has to be gone before the new one opens the same environment. An assignment
    // alone would have both alive for a while.
    panel_->Panel.reset();
    panel_->Panel = app::Panel::Open(panel_->Environment, {}).value();
    ASSERT_TRUE(panel_->Panel->Start());
  }

  std::optional<test::StandinCore> core_;
  test::RunningPanel* panel_ = nullptr;
  json::value inboundId_;
};

// Three threads make traffic, book it and build configurations, while the main thread restarts the
// core and the panel and takes tables away. Afterwards the rows must agree to the byte with what
// was sent.
TEST_P(PanelTrafficTest, EachByteIsChargedOnceWhateverHappens) {
  const std::vector<std::string> emails{"ann", "bob", "eve"};
  for (const std::string& email : emails) addClient({{"email", email}});
  std::map<std::string, std::int64_t> counted;
  std::int64_t bytes = 0;
  // Nothing flows while the core is ended: what it counts after its last reading dies with it.
  std::mutex ending;
  const auto flow = [&] {
    const std::lock_guard lock(ending);
    // The sizes are 1, 2, 3 and so on, given in turn to bob, eve and ann. As they differ, a lost
    // or doubled booking shows in the sums.
    const std::string& email = emails[++bytes % 3];
    download(email, bytes);
    counted[email] += bytes;
  };
  // While a table is missing, writes fail halfway.
  const auto failFor = [&](const std::string& table, const std::function<void()>& work) {
    // The other threads use the database too, so a rename can fail at first. It is repeated until
    // it works, as is the one that brings the table back.
    while (!database().Execute(fmt::format("ALTER TABLE {} RENAME TO missing", table))) {
    }
    work();
    while (!database().Execute("ALTER TABLE missing RENAME TO " + table)) {
    }
  };
  const auto restartCore = [&] {
    const std::lock_guard lock(ending);
    (void)wings().Core.Xray.RestartXray(core::Force::Yes);
  };
  const auto repeat = [](std::function<void()> work) {
    // The thread keeps its own copy of the work, since the parameter is gone when repeat()
    // returns. The destructor of jthread asks it to stop and waits for it.
    return std::jthread([work](std::stop_token stop) {
      for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(3))) work();
    });
  };

  // The second life begins with the rows of the first, so the figures must go on from there.
  for (int life = 0; life < 2; ++life) {
    {
      // The threads live in this inner block so that they have ended before the flow() below it.
      const std::jthread load[] = {repeat(flow), repeat([&] { runJob(); }),
                                   repeat([&] { (void)wings().Core.Builder.GetXrayConfig(); })};
      for (const char* table : {"client_traffics", "inbounds", "outbound_traffics"}) {
        restartCore();
        // The core ends while its last figures can't be written. They have to be kept until the
        // table is back. The lock is held so that nothing flows to a core that isn't there.
        failFor(table, [&] {
          const std::lock_guard lock(ending);
          EXPECT_TRUE(wings().Core.Xray.StopXray());
          runJob();
        });
        restartCore();
        // The same failure with a core that runs on.
        failFor(table, [&] { runJob(); });
        EXPECT_TRUE(panel_->Panel->Restart());
      }
    }
    flow();  // only the stop can book this
    stopAndStartPanel();
  }

  // The sizes 1 to n add up to n(n+1)/2: after four flows, 1 + 2 + 3 + 4 = 10.
  const std::int64_t sum = bytes * (bytes + 1) / 2;
  for (const std::string& email : emails) EXPECT_EQ(row(email).Down, counted[email]) << email;
  EXPECT_THAT(database().Query<std::int64_t>("SELECT down FROM inbounds").value(), ElementsAre(sum));
  EXPECT_THAT(
      database().Query<std::int64_t>("SELECT total FROM outbound_traffics WHERE tag = 'direct'").value(),
      ElementsAre(sum));
}

TEST_P(PanelTrafficTest, ARenamedClientPaysForAllHisConnectionsAndNobodyElsePaysForThem) {
  const auto rename = [&](const std::string& from, const std::string& to) {
    const auto answer = panel_->Post("/clients/update/" + from, {{"email", to}, {"enable", true}});
    EXPECT_EQ(answer.at("success"), true) << answer;
  };
  addClient({{"email", "ann"}});
  download("ann", 1);
  // Takes a reading from the core without booking it by the job, so the rename comes between the
  // two.
  ASSERT_TRUE(wings().Core.Xray.GetXrayTraffic());
  rename("ann", "anna");
  download("anna", 10);
  rename("anna", "hanna");
  // An old connection still counts under the name it began with. Now 1, 10 and 100 come from three
  // stages, and a missing digit in 111 would tell which was lost.
  downloadAs("ann", 100);
  runJob();
  EXPECT_EQ(row("hanna").Down, 111);

  // The email is free again, but the core's old "ann" still means hanna. The newcomer's bytes go
  // by her own name in the core: 5 for her, and 111 + 1000 = 1111 for hanna.
  addClient({{"email", "ann"}});
  download("ann", 5);
  downloadAs("ann", 1000);
  runJob();
  EXPECT_EQ(row("ann").Down, 5);
  EXPECT_EQ(row("hanna").Down, 1111);
  EXPECT_THAT(panel_->Post("/clients/onlines", {}).at("obj").as_array(),
              testing::UnorderedElementsAre("ann", "hanna"));
}

// Her successor neither pays for her nor begins her time.
TEST_P(PanelTrafficTest, WhatADeletedClientUsedIsNobodysEvenIfHerNameIsTaken) {
  addClient({{"email", "ann"}});
  download("ann", 1);
  runJob();
  // These 10 bytes are still unbooked when the client is deleted.
  download("ann", 10);
  EXPECT_EQ(panel_->Post("/clients/del/ann", {}).at("success"), true);
  addClient({{"email", "ann"}, {"totalGB", 5}, {"expiryTime", -1'000'000}});
  downloadAs("ann", 100);  // her app hasn't been cut off yet
  runJob();
  EXPECT_EQ(row("ann").Down, 0);
  // A negative expiry starts to run with the first traffic. The bytes of the earlier connection
  // must not start it, while the 2 bytes below turn it into a point in time.
  EXPECT_EQ(row("ann").ExpiryTime, -1'000'000);
  download("ann", 2);
  runJob();
  EXPECT_EQ(row("ann").Down, 2);
  EXPECT_GT(row("ann").ExpiryTime, 0);
}

TEST_P(PanelTrafficTest, AStoppedCoreLeavesNoBytesWaitingAndNobodyOnline) {
  addClient({{"email", "ann"}});
  download("ann", 5);
  runJob();
  EXPECT_EQ(panel_->Post("/clients/onlines", {}).at("obj"), json::array{"ann"});
  // The second 5 bytes are only in the core's counters when it is stopped, so stopping has to take
  // a last reading.
  download("ann", 5);
  ASSERT_TRUE(wings().Core.Xray.StopXray());
  runJob();
  EXPECT_EQ(row("ann").Down, 10);
  EXPECT_EQ(panel_->Post("/clients/onlines", {}).at("obj"), json::array());
}

TEST_P(PanelTrafficTest, WhoeverFindsAClientUsedUpTheCoreRunsOnWithoutHim) {
  core::XrayService& xray = wings().Core.Xray;
  // The email doubles as the name of the case. In "job" the finder does nothing and the job itself
  // meets the used up quota, while in "build" a configuration is built between the reading and the
  // job.
  const struct {
    const char* Email;
    std::function<void()> Finder;
  } cases[] = {
      {"job", [] {}},
      {"build", [&] { EXPECT_TRUE(xray.GetXrayTraffic() && wings().Core.Builder.GetXrayConfig()); }},
  };
  const auto running = core_->Running();
  for (const auto& [email, finder] : cases) {
    SCOPED_TRACE(email);
    addClient({{"email", email}, {"totalGB", 10}, {"enable", true}});
    // Exactly the quota of 10 bytes: reaching it is enough to be switched off.
    download(email, 10);
    finder();
    runJob();
    xray.PayDebts(core::XrayService::Pay::All);
    EXPECT_FALSE(row(email).Enable);
    // The same core still runs, so the client was taken out without a restart.
    EXPECT_EQ(core_->Running(), running);
    // Removing him once more fails, because the core no longer has him.
    EXPECT_FALSE(
        core::CoreApi::Connect(xray.CurrentProcess()->GetAPIPort()).value()->RemoveUser("web", email));
  }
}

TEST_P(PanelTrafficTest, OpenPagesGetTheFiguresWithoutAsking) {
  for (const char* email : {"busy", "idle", "away"}) addClient({{"email", email}});
  test::OpenPage page(*panel_);
  download("busy", 5);
  // Idle has an address online but moves no bytes, so being online must not depend on traffic.
  core_->Set("online", json::object{{"idle", json::object{{"192.0.2.1", 1}}}});

  // The test doesn't run the job itself: the panel has to do it, and news without client figures
  // may come first.
  json::value news = page.Next("traffic");
  while (news.at("clientTraffics").as_array().empty()) news = page.Next("traffic");
  EXPECT_EQ(news.at("clientTraffics").at(0).at("down"), 5);
  EXPECT_THAT(news.at("onlineClients").as_array(), testing::UnorderedElementsAre("busy", "idle"));
  EXPECT_EQ(news.at("activeInbounds").as_object().begin()->value(), json::array{"web"});
  for (const char* email : {"busy", "idle"}) EXPECT_NE(news.at("lastOnlineMap").at(email), 0) << email;
  EXPECT_EQ(news.at("lastOnlineMap").at("away"), 0);
  json::value stats = page.Next("client_stats");
  EXPECT_EQ(stats.at("snapshot"), true);
  EXPECT_EQ(stats.at("clients").as_array().size(), 3);
  EXPECT_EQ(stats.at("inbounds").at(0).at("down"), 5);
  EXPECT_THAT(CompactJson(page.Next("outbounds")), testing::HasSubstr(R"("tag":"direct","up":0,"down":5)"));

  // With the three clients from above this makes 5001, too many for a snapshot. From then on a
  // message names only those with something to tell, here the one who is still online.
  std::vector<ClientTraffic> crowd(4998);
  for (std::size_t i = 0; i < crowd.size(); ++i) crowd[i].Email = std::to_string(i);
  ASSERT_TRUE(db::InsertAll(database(), crowd));
  while (stats.at("snapshot") == true) stats = page.Next("client_stats");
  EXPECT_EQ(stats.at("clients").as_array().size(), 1);
  EXPECT_EQ(stats.at("clients").at(0).at("email"), "idle");
}

// On a slow line, the figures of thousands who do nothing would leave no room for the pages.
TEST_P(PanelTrafficTest, PagesThatWantBriefNewsHearOnlyOfThoseWhoDidSomething) {
  for (const char* email : {"busy", "idle", "away"}) addClient({{"email", email}});
  test::OpenPage page(*panel_, "/ws?brief=1");
  download("busy", 5);
  core_->Set("online", json::object{{"idle", json::object{{"192.0.2.1", 1}}}});

  // Messages without a list of clients may come first.
  json::value stats = page.Next("client_stats");
  while (!stats.as_object().contains("clients")) stats = page.Next("client_stats");
  json::array& clients = stats.at("clients").as_array();
  std::set<std::string> known;
  for (json::value& client : clients) {
    // The time differs from run to run. It is checked and taken out, so that the rest can be
    // compared as exact text.
    EXPECT_NE(client.as_object().at("lastOnline"), 0);
    client.as_object().erase("lastOnline");
    known.insert(CompactJson(client));
  }
  EXPECT_THAT(known,
              ElementsAre(R"({"email":"busy","up":0,"down":5})", R"({"email":"idle","up":0,"down":0})"));
  EXPECT_EQ(stats.at("inbounds").at(0).at("down"), 5);
  const json::value news = page.Next("traffic");
  // Brief news of traffic holds the online clients and nothing else.
  EXPECT_EQ(news.as_object().size(), 1) << news;
  EXPECT_THAT(news.at("onlineClients").as_array(), testing::UnorderedElementsAre("busy", "idle"));

  // A list of all inbounds would bring all clients.
  EXPECT_EQ(panel_->Post(fmt::format("/inbounds/del/{}", inboundId_.as_int64()), {}).at("success"), true);
  // The page is told only what kind of thing has changed.
  EXPECT_EQ(page.NextButFigures(), R"(invalidate {"type":"inbounds"})");
}

TEST_ON_BOTH_ENGINES(PanelTrafficTest);

}  // namespace
