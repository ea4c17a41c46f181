// Panels that go on with an older copy of their database, and masters that lead one node together.
#include <filesystem>

#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "base/text/text.h"
#include "db/sqlite_files.h"
#include "store/nodes/data_id.h"
#include "store/panel/lead.h"
#include "support/ports.h"

namespace {

using test::RunningPanel;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr UnixMs day = 86'400'000;

// Each test starts with a master, its node and one inbound that the master keeps on the node.
// Changes go through the panels' API and results are read by SQL. To go back in time, a panel is
// stopped, its database file is replaced by a copy kept beside it, and it is started again.
class OlderCopiesTest : public test::NodePanelsTest {
 protected:
  // The base may skip the test, but that only leaves the base's function. Without the check the
  // lines below would use panels that weren't started.
  void SetUp() override {
    NodePanelsTest::SetUp();
    if (IsSkipped()) return;
    if (master().Storage.Database.IsPostgres()) GTEST_SKIP() << "its files can't be copied one by one";
    id_ = connect();
    far_ = addInbound(*master_, "far", test::FreePort(), id_);
    // Brings the inbound to the node, so that the tests can read its id there. The node numbers
    // its inbounds itself, so far_ is good only for the master and its copies.
    sync(id_);
  }

  static std::string pathOf(const RunningPanel& panel) { return panel.Panel->Wings.Storage.Database.Path(); }

  // The panel still runs, so the copy is made through its open database. A failed assertion leaves
  // only this function, and the test goes on.
  static void copyDatabase(const RunningPanel& panel, const std::string& to) {
    ASSERT_TRUE(db::RemoveSQLite(to));
    ASSERT_TRUE(db::BackupSQLite(panel.Panel->Wings.Storage.Database, to));
  }

  // A panel has one kept copy. Keeping another replaces it.
  static void keepCopy(const RunningPanel& panel) { copyDatabase(panel, pathOf(panel) + ".kept"); }

  // Starts the panel with another database. It keeps its ports.
  static void goOnWith(RunningPanel& panel, const std::string& copy) {
    // The path is asked of the running panel, so it has to be read before the reset.
    const std::string path = pathOf(panel);
    // The panel has to end before its file is taken away. The old file must be gone too, because
    // copy_file without options fails if the target exists.
    panel.Panel.reset();
    ASSERT_TRUE(db::RemoveSQLite(path));
    std::filesystem::copy_file(copy, path);
    // The copy may come from another panel, as in startTwin, and then it names that panel's ports.
    // This panel's own are written in before it starts, so that the test still reaches it.
    for (const auto& [key, port] : {std::pair("webPort", panel.Port), {"subPort", panel.SubPort}})
      ASSERT_TRUE(db::Database(db::Sqlite(path))
                      .Execute("UPDATE settings SET value = ? WHERE key = ?", std::to_string(port), key));
    restart(panel);
  }
  // The kept file is copied and not moved, so a panel can go back to it more than once.
  static void goBack(RunningPanel& panel) { goOnWith(panel, pathOf(panel) + ".kept"); }

  // The quota is stored as it is sent, whatever the key's name says: 100 here is the 100 in "bob
  // 100 0".
  static void addClient(const RunningPanel& panel, std::int64_t inbound, const std::string& email,
                        UnixMs expiry = 0) {
    call(panel, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"totalGB", 100}, {"expiryTime", expiry}}},
          {"inboundIds", {inbound}}});
  }

  // The client must exist on this panel, since his sub_id is read first. It is sent back
  // unchanged, so that he stays recognizable and only his terms differ.
  static void change(const RunningPanel& panel, const std::string& email, std::int64_t total,
                     UnixMs expiry = 0) {
    const std::string subId =
        column(panel, "SELECT sub_id FROM clients WHERE email = '" + email + "'").front();
    call(panel, "/clients/update/" + email,
         {{"email", email}, {"enable", true}, {"subId", subId}, {"totalGB", total}, {"expiryTime", expiry}});
  }

  // The route has the old name and the form the new one. The sub_id stays, and by it the tests
  // tell who is who after names have moved.
  static void rename(const RunningPanel& panel, const std::string& email, const std::string& next) {
    const std::string subId =
        column(panel, "SELECT sub_id FROM clients WHERE email = '" + email + "'").front();
    call(panel, "/clients/update/" + email,
         {{"email", next}, {"enable", true}, {"subId", subId}, {"totalGB", 100}});
  }

  // Books the bytes straight into the panel's accounts, with no core involved. On the node they
  // reach the master only with a later sync.
  static void use(const RunningPanel& panel, const std::string& email, std::int64_t bytes) {
    EXPECT_TRUE(panel.Panel->Wings.Traffic.Charge.AddTraffic({}, {{.Email = email, .Up = bytes}}));
  }

  // Several runs, so that the tests look at what the panels settle on and not at how many runs
  // that takes.
  void syncOften(const RunningPanel& panel, std::int64_t id, int runs = 4) {
    probe(panel, id);
    for (int i = 0; i < runs; ++i) sync(panel, id);
  }

  // Whom the panel serves, with quota and usage.
  static std::vector<std::string> clientsOf(const RunningPanel& panel) {
    // Gives one text per client, such as "ann 700 50" for a quota of 700 and 50 used. Clients who
    // are disabled, orphaned or without an inbound are left out, so an empty list doesn't mean an
    // empty table.
    return column(
        panel,
        "SELECT clients.email || ' ' || total || ' ' || (up + down) FROM clients JOIN client_traffics "
        "ON clients.email = client_traffics.email WHERE clients.enable AND sync_orphaned_at = 0 AND "
        "clients.id IN (SELECT client_id FROM client_inbounds) ORDER BY clients.email");
  }

  static std::string silenceOf(const RunningPanel& panel, std::int64_t id) {
    Node node = panel.Panel->Wings.Nodes.Registry.GetById(id).value();
    panel.Panel->Wings.Nodes.SyncStates.Fill(node, SystemClock() + day);
    return node.SilentReason;
  }

  // Goes on with a copy of the master's database, as after the update of a clone, which doesn't know that it
  // isn't at home.
  RunningPanel& startTwin() {
    RunningPanel& twin = StartPanel();
    const std::string kept = pathOf(*master_) + ".kept";
    keepCopy(*master_);
    // The row goes from the copy only. The master's own database keeps it.
    EXPECT_TRUE(db::Database(db::Sqlite(kept)).Execute("DELETE FROM settings WHERE key = 'leadHome'"));
    goOnWith(twin, kept);
    // The twin now has the master's users and no longer its own, so it is asked with the master's
    // authorization.
    twin.Authorization = master_->Authorization;
    return twin;
  }

  std::int64_t id_ = 0;
  std::int64_t far_ = 0;
};

TEST_P(OlderCopiesTest, ANodeThatGoesBackInTimeIsBroughtUpToDate) {
  for (const char* email : {"ann", "old"}) addClient(*master_, far_, email);
  syncOften(*master_, id_);
  // All that follows is unknown to this copy: bob, the second inbound, ann's quota of 700, the end
  // of old, and ann's 50 bytes.
  keepCopy(*node_);
  addClient(*master_, far_, "bob");
  addInbound(*master_, "late", test::FreePort(), id_);
  change(*master_, "ann", 700);
  call(*master_, "/clients/del/old", {});
  use(*node_, "ann", 50);
  syncOften(*master_, id_);
  EXPECT_THAT(clientsOf(*master_), ElementsAre("ann 700 50", "bob 100 0"));

  goBack(*node_);
  EXPECT_THAT(clientsOf(*node_), ElementsAre("ann 100 0", "old 100 0"));
  const auto own = std::stoll(there("SELECT id || '' FROM inbounds").front());
  addClient(*node_, own, "new");  // before the master has noticed
  syncOften(*master_, id_);
  // The master keeps ann's 50 although the node counts from 0 again, and old stays deleted
  // although the node has brought him back. The node's new client is taken over and not removed as
  // unknown.
  EXPECT_THAT(clientsOf(*master_), ElementsAre("ann 700 50", "bob 100 0", "new 100 0"));
  EXPECT_THAT(clientsOf(*node_), ElementsAre("ann 700 0", "bob 100 0", "new 100 0"));
  EXPECT_THAT(there("SELECT COUNT(*) || '' FROM inbounds"), ElementsAre("2"));
  use(*node_, "ann", 5);
  syncOften(*master_, id_);
  // The node's count went from 0 to 5. The master adds this growth, 50 + 5 = 55, and doesn't wait
  // until the node has passed 50 again.
  EXPECT_THAT(clientsOf(*master_), ElementsAre("ann 700 55", "bob 100 0", "new 100 0"));
}

TEST_P(OlderCopiesTest, WhateverHasBecomeOfClientsSinceANodesCopyEachKeepsHisNameAndPaysForHimself) {
  const std::vector<std::string> emails{"ann", "bob", "eve", "joe", "zoe"};
  for (const std::string& email : emails) addClient(*master_, far_, email);
  syncOften(*master_, id_);
  for (const std::string& email : emails) use(*node_, email, 50);
  syncOften(*master_, id_);
  keepCopy(*node_);
  // ann and bob swap names by way of x. The node's copy knows both names, but each belongs to the
  // other client there, so matching by name alone would mix up their accounts.
  for (const auto& [email, next] : {std::pair("ann", "x"), {"bob", "ann"}, {"x", "bob"}, {"zoe", "zara"}})
    rename(*master_, email, next);
  call(*master_, "/clients/resetTraffic/eve", {});
  call(*master_, "/clients/del/joe", {});
  // This joe is another client under a used name. The copy still has the deleted joe with 50
  // bytes, which the new one must not inherit.
  addClient(*master_, far_, "joe");
  syncOften(*master_, id_);
  use(*node_, "joe", 7);
  use(*node_, "ann", 1);
  syncOften(*master_, id_);
  const auto subIds = [](const RunningPanel& panel) {
    return column(panel, "SELECT email || ' ' || sub_id FROM clients ORDER BY email");
  };
  // Names and figures could look right with the wrong person behind them. The sub_ids show that
  // each name still belongs to the same client.
  const std::vector<std::string> before = subIds(*master_);
  EXPECT_THAT(clientsOf(*master_),
              ElementsAre("ann 100 51", "bob 100 50", "eve 100 0", "joe 100 7", "zara 100 50"));

  goBack(*node_);
  syncOften(*master_, id_, 6);
  EXPECT_THAT(clientsOf(*master_),
              ElementsAre("ann 100 51", "bob 100 50", "eve 100 0", "joe 100 7", "zara 100 50"));
  EXPECT_EQ(subIds(*master_), before);
  EXPECT_EQ(subIds(*node_), before);
  for (const char* email : {"ann", "bob", "eve", "joe", "zara"}) use(*node_, email, 3);
  syncOften(*master_, id_);
  // In the node's copy everybody had used 50. Only the 3 bytes since then may count, so ann goes
  // from 51 to 54, eve from 0 to 3 and joe from 7 to 10.
  EXPECT_THAT(clientsOf(*master_),
              ElementsAre("ann 100 54", "bob 100 53", "eve 100 3", "joe 100 10", "zara 100 53"));
}

TEST_P(OlderCopiesTest, AMasterThatGoesBackInTimeLearnsFromItsNode) {
  for (const char* email : {"ann", "old"}) addClient(*master_, far_, email);
  // eve starts on an inbound of the master itself. She is attached to the node only after the
  // copy, so the older master knows her but not that she is there.
  addClient(*master_, addInbound(*master_, "here", test::FreePort()), "eve");
  syncOften(*master_, id_);
  keepCopy(*master_);
  addClient(*master_, far_, "bob");
  const std::int64_t late = addInbound(*master_, "late", test::FreePort(), id_);
  call(*master_, "/clients/eve/attach", {{"inboundIds", {late}}});
  change(*master_, "ann", 700);
  call(*master_, "/clients/del/old", {});
  syncOften(*master_, id_);
  use(*node_, "ann", 50);
  use(*node_, "bob", 7);
  use(*node_, "eve", 9);
  syncOften(*master_, id_);

  goBack(*master_);
  addClient(*master_, far_, "new");  // before anybody has noticed
  syncOften(*master_, id_);
  // The node is now the one that knows more. The master has to take over bob, the late inbound,
  // eve's place in it, ann's quota and all usage, and must not bring old back, whom its copy still
  // has.
  EXPECT_THAT(clientsOf(*master_), ElementsAre("ann 700 50", "bob 100 7", "eve 100 9", "new 100 0"));
  EXPECT_THAT(clientsOf(*node_), ElementsAre("ann 700 50", "bob 100 7", "eve 100 9", "new 100 0"));
}

TEST_P(OlderCopiesTest, AMasterThatHasImportedABackupBringsANodeWithAnOlderCopyUpToDate) {
  for (const char* email : {"ann", "old"}) addClient(*master_, far_, email);
  syncOften(*master_, id_);
  keepCopy(*node_);
  addClient(*master_, far_, "bob");
  change(*master_, "ann", 700);
  call(*master_, "/clients/del/old", {});
  syncOften(*master_, id_);
  keepCopy(*master_);
  db::Database copy(db::Sqlite(pathOf(*master_) + ".kept"));
  // The id is renewed in the kept file, not in the running database. It is closed before goBack
  // copies the file, so that the change is in it.
  ASSERT_TRUE(store::RenewDataId(copy) && copy.Close());  // as an import does
  change(*master_, "ann", 900);
  syncOften(*master_, id_);

  goBack(*node_);
  goBack(*master_);
  syncOften(*master_, id_);
  // After both have gone back, neither has the 900. The node's copy has ann with 100 and still has
  // old, the master's has 700 and bob, and the master's word counts.
  EXPECT_THAT(clientsOf(*master_), ElementsAre("ann 700 0", "bob 100 0"));
  EXPECT_THAT(clientsOf(*node_), ElementsAre("ann 700 0", "bob 100 0"));
}

TEST_P(OlderCopiesTest, TwoMastersOfOneNodeKeepTheLatestTerms) {
  RunningPanel& other = StartPanel();
  // Her time ended a second ago, so enforcing the limits disables her.
  addClient(*master_, far_, "ann", SystemClock() - 1000);
  syncOften(*master_, id_);
  const std::int64_t idAtOther = connect(other, request());
  // Lets each panel apply its limits, then syncs both masters in turn, so that each gets to see
  // what the other has left on the node.
  const auto rest = [&] {
    for (const RunningPanel* panel : {master_, &other, node_})
      panel->Panel->Wings.Traffic.Charge.EnforceLimits();
    for (int i = 0; i < 3; ++i) {
      syncOften(*master_, id_, 1);
      syncOften(other, idAtOther, 1);
    }
  };
  rest();
  for (const RunningPanel* panel : {master_, &other, node_}) EXPECT_THAT(clientsOf(*panel), IsEmpty());

  // She pays, is prolonged too much, and then gets what she has paid for.
  for (const UnixMs end : {SystemClock() + 300 * day, SystemClock() + 30 * day}) {
    change(other, "ann", 100, end);
    const auto expectHerIn = [&](const RunningPanel& panel) {
      EXPECT_THAT(column(panel, "SELECT expiry_time || '' FROM clients WHERE enable AND email = 'ann'"),
                  ElementsAre(std::to_string(end)));
    };
    // The change is on the node before any sync. The sync of the first master, which still has the
    // older terms, must then leave it alone.
    expectHerIn(*node_);
    syncOften(*master_, id_, 1);
    expectHerIn(*node_);
    rest();
    for (const RunningPanel* panel : {master_, &other, node_}) expectHerIn(*panel);
  }
}

TEST_P(OlderCopiesTest, TwoPanelsWithOneIdentityBothGoOnUntilTheOperatorHasChosen) {
  addClient(*master_, far_, "ann");
  syncOften(*master_, id_);
  RunningPanel& copy = startTwin();
  // The two take turns, so each finds on the node what the other did last. The ids are the same
  // for both, as they come from one database.
  const auto live = [&] {
    for (int i = 0; i < 4; ++i) {
      syncOften(copy, id_, 1);
      syncOften(*master_, id_, 1);
    }
  };
  live();
  EXPECT_THAT(ToJson(master().Host.Monitor.RefreshStatus().Troubles).Text,
              HasSubstr(R"("part":"copy","reason":"far)"));
  std::vector<std::string> emails{"ann"};
  for (int order = 0; order < 3; ++order)
    for (const RunningPanel* panel : {master_, &copy}) {
      // The list already has ann, so the names run from bob1 to bob6, added by the master and its
      // copy in turn. Reading by id also checks that all three panels got them in this order.
      emails.push_back(fmt::format("bob{}", emails.size()));
      addClient(*panel, far_, emails.back());
      live();
      for (const RunningPanel* one : {node_, master_, &copy})
        EXPECT_THAT(column(*one, "SELECT email FROM clients WHERE enable ORDER BY id"),
                    ElementsAreArray(emails));
    }

  call(copy, "/server/stepBack", {});
  live();
  // Once the copy has stepped back, the other panel has nothing left to report.
  EXPECT_EQ(master().Nodes.Copies.Trouble(), "");
}

// All nodes report at the same time. The first report shows that there is another panel with the same GUID.
TEST_P(OlderCopiesTest, APanelThatGetsANewIdentityIsNotTakenForAnOlderCopy) {
  RunningPanel& second = StartPanel();
  // The master reaches the second node through this wire, which lets the test act in the middle of
  // that node's report.
  test::Wire wire(second.Port);
  const std::int64_t secondId = connect(request(second, wire.Port()));
  const std::int64_t secondFar = addInbound(*master_, "far2", test::FreePort(), secondId);
  const auto live = [&](const RunningPanel& panel, const std::string& name) {
    addClient(panel, far_, name + "1");
    addClient(panel, secondFar, name + "2");
    for (const std::int64_t id : {id_, secondId}) syncOften(panel, id);
  };
  live(*master_, "ann");
  const std::string guid = master().Storage.Settings.GetPanelGuid().value();
  RunningPanel& twin = startTwin();
  live(*master_, "bob");
  live(twin, "carl");

  std::atomic<bool> isFirst = true;
  // Syncs the first node while the second one's report is under way, and only once: exchange gives
  // true to the first caller alone. Later reports pass without it.
  wire.Reported = [&] {
    if (isFirst.exchange(false)) sync(id_);
  };
  sync(secondId);
  const std::string next = master().Storage.Settings.GetPanelGuid().value();
  EXPECT_NE(next, guid);
  for (const std::int64_t id : {id_, secondId}) syncOften(*master_, id);
  // The identity changes once. Further syncs find nothing that would call for another, and the
  // panel still leads.
  EXPECT_EQ(master().Storage.Settings.GetPanelGuid().value(), next);
  EXPECT_EQ(store::GetLead(master().Storage.Database), store::Lead::Leads);
}

TEST_P(OlderCopiesTest, APushOverwritesNothingThatTheMasterHasNotSeen) {
  addClient(*master_, far_, "ann");
  syncOften(*master_, id_);
  const auto own = std::stoll(there("SELECT id || '' FROM inbounds").front());
  master_->Post(fmt::format("/inbounds/update/{}", far_), {{"remark", "new"}});
  // The master now has a change to push, while the node has a client of whom the master hasn't
  // heard. The push must not replace the node's list with the master's.
  addClient(*node_, own, "bob");
  EXPECT_EQ(reconcile(id_), "");
  EXPECT_THAT(there("SELECT email FROM clients ORDER BY email"), ElementsAre("ann", "bob"));
  syncOften(*master_, id_);
  for (const RunningPanel* panel : {master_, node_})
    EXPECT_THAT(column(*panel, "SELECT email FROM clients ORDER BY email"), ElementsAre("ann", "bob"));
}

// With Postgres each of these tests ends as skipped in SetUp.
TEST_ON_BOTH_ENGINES(OlderCopiesTest);

}  // namespace
