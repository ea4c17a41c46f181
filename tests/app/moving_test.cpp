// A new server takes the place of the main one, with last night's backup, as docs/moving.md tells.
#include <filesystem>
#include <future>

#include <gmock/gmock.h>

#include "api/frame/hub.h"
#include "app/jobs.h"
#include "app/nodes_fixture.h"
#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/process/child_process.h"
#include "db/sqlite_files.h"
#include "store/nodes/data_id.h"
#include "support/ports.h"
#include "wiring/notify.h"

namespace {

using namespace std::chrono_literals;
using test::RunningPanel;
using testing::ElementsAreArray;
using testing::IsSupersetOf;
using testing::SizeIs;

constexpr UnixMs day = 86'400'000;

// A main server with two nodes lives on after its backup, and a spare one is then started from
// that backup. What clients have paid for since is known to the nodes alone, so the spare must
// learn it from them before it tells them anything. `liveADay` makes the history and notes the
// result, `expectPaid` compares with it, and `settle` is how panels and nodes hear of each other.
class MovingTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    // Goes past the SetUp of NodePanelsTest, as the panels are started here: the main server with
    // the engine under test, the nodes without a choice.
    PanelTest::SetUp();
    if (IsSkipped()) return;
    master_ = &StartPanel(On(GetParam()));
    node_ = &StartPanel();
    second_ = &StartPanel();
    local_ = addInbound(*master_, "local", test::FreePort());
    // `ids_` and `far_` get their entries in step, so the same index means the same node in both.
    // The inbounds are named "far0" and "far1".
    for (const RunningPanel* node : {node_, second_}) {
      ids_.push_back(connect(request(*node, node->Port)));
      far_.push_back(addInbound(*master_, fmt::format("far{}", far_.size()), test::FreePort(), ids_.back()));
    }
    settle(*master_);
  }

  void settle(const RunningPanel& panel, int runs = 4) const { settle(panel, ids_, runs); }
  void settle(const RunningPanel& panel, const std::vector<std::int64_t>& ids, int runs = 4) const {
    // Every round lets the three panels switch off whoever has used up his quota or time, and then
    // has `panel` ask the nodes. `panel` is whichever main server the test means; the others don't
    // synchronise here.
    for (int i = 0; i < runs; ++i) {
      for (const RunningPanel* one : std::array<const RunningPanel*, 3>{&panel, node_, second_})
        one->Panel->Wings.Traffic.Charge.EnforceLimits();
      for (const std::int64_t id : ids) {
        probe(panel, id);
        panel.Panel->Wings.Nodes.Sync.Run(Context(), id, {.GlobalTraffic = true});
      }
    }
  }

  // The quota of 1000 is far above what these clients use, so none of them is cut off for it.
  void addClient(const std::string& email, const std::vector<std::int64_t>& inbounds) const {
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"totalGB", 1000}}},
          {"inboundIds", json::value_from(inbounds)}});
  }

  // Adds a client on the main server and a node, one on a node alone, and one on two nodes.
  void addClients(const std::string& name, UnixMs expiry, std::int64_t reset = 0) const {
    // The number at the end of a name tells the place: "idle-0", "idle-1" and "idle-2" are the
    // same story on three kinds of places. The quota is 100, so a use of 110 ends the service.
    const std::vector<json::array> places{{local_, far_[0]}, {far_[0]}, {far_[0], far_[1]}};
    for (std::size_t place = 0; place < places.size(); ++place)
      call(*master_, "/clients/add",
           {{"client",
             {{"email", fmt::format("{}-{}", name, place)},
              {"enable", true},
              {"totalGB", 100},
              {"reset", reset},
              {"expiryTime", expiry}}},
            {"inboundIds", places[place]}});
  }

  // Gives the names that `addClients` makes: "idle" becomes "idle-0", "idle-1" and "idle-2". The
  // two have to agree.
  static json::array named(const std::vector<std::string>& names) {
    json::array emails;
    for (const std::string& name : names)
      for (const int place : {0, 1, 2}) emails.push_back(json::string(fmt::format("{}-{}", name, place)));
    return emails;
  }

  // What people have paid for, and whose link opens it. Who is deleted on a node stays on the main server.
  static std::vector<std::string> paidAt(const RunningPanel& panel) {
    // Traffic is left out, as it has a comparison of its own. Clients on no inbound are left out,
    // too, as nobody serves them.
    return column(panel,
                  "SELECT email || CASE WHEN enable THEN ' on ' ELSE ' off ' END || total_gb || ' ' || "
                  "expiry_time || ' ' || sub_id || ' ' || uuid FROM clients WHERE id IN "
                  "(SELECT client_id FROM client_inbounds) AND email <> 'gone-0' ORDER BY email");
  }

  // Counts upload only, which is also all that `usedAt` reads.
  static void use(const RunningPanel& panel, const std::string& email, std::int64_t bytes) {
    EXPECT_TRUE(panel.Panel->Wings.Traffic.Charge.AddTraffic({}, {{.Email = email, .Up = bytes}}));
  }

  // Each client uses that much in all, wherever he is.
  void useEverywhere(const std::string& name, std::int64_t bytes) const {
    // The larger part is a difference, so that nothing is lost in rounding: 90 becomes 22 and 68,
    // which is 90 again, while three quarters rounded down would give 67 and a sum of 89.
    use(*master_, name + "-0", bytes - bytes / 4);
    use(*node_, name + "-0", bytes / 4);
    use(*node_, name + "-1", bytes);
    use(*node_, name + "-2", bytes / 4);
    use(*second_, name + "-2", bytes - bytes / 4);
    settle(*master_);
  }

  static std::map<std::string, std::int64_t> usedAt(const RunningPanel& panel) {
    std::map<std::string, std::int64_t> used;
    // Who has used nothing isn't in the map, so a client reset to zero and one that never used
    // anything look alike.
    const auto rows = panel.Panel->Wings.Storage.Database.Query<std::string, std::int64_t>(
        "SELECT email, up FROM client_traffics WHERE up > 0");
    for (const auto& [email, bytes] : rows.value()) used[email] = bytes;
    return used;
  }

  // The nodes serve on.
  void endMainServer() {
    // Only the server ends; the object stays, as its authorization is needed for the backup later.
    master_->Panel.reset();
    for (const auto& [panel, email] : {std::pair(node_, "idle-0"),
                                       {node_, "spent-0"},
                                       {node_, "spent-2"},
                                       {second_, "spent-2"},
                                       {node_, "spreads"},
                                       {second_, "spreads"},
                                       {node_, "again"},
                                       {second_, "again"}}) {
      use(*panel, email, 7);
      // What two nodes serve has to add up. "spent-2" had 40 and gets 7 on each node, so the new
      // server must arrive at 54.
      used_[email] += 7;
    }
  }

  // Returns last night's backup. Since then everybody has paid for something.
  std::string liveADay() {
    const UnixMs now = SystemClock();
    for (const char* name :
         {"idle", "longer", "more", "off", "leaked", "gone", "spent", "spent-more", "spent-off"})
      addClients(name, now + day);
    settle(*master_);
    // 90 and 20 are more than the quota of 100, but a reset lies between them. A server that added
    // them up, or forgot the reset, would cut these clients off.
    useEverywhere("idle", 90);
    call(*master_, "/clients/bulkResetTraffic", {{"emails", named({"idle"})}});
    settle(*master_);
    useEverywhere("idle", 20);
    // These have used exactly their quota, so they are in the backup as spent and pay only
    // afterwards.
    for (const char* name : {"spent", "spent-more", "spent-off"}) useEverywhere(name, 100);
    // The time is up in five seconds, and a reset of 30 is set, so these clients are renewed by
    // themselves. The backup is meant to be made before that.
    const UnixMs soon = SystemClock() + 5000;
    for (const char* name : {"renewed", "renewed-longer", "renewed-off"}) addClients(name, soon, 30);
    // Each of these moves after the backup: "spreads" gets a second node, "comes" goes from the
    // main server to a node, and "again" is deleted and made anew under its old name.
    addClient("spreads", {far_[0]});
    addClient("comes", {local_});
    addClient("again", far_);
    settle(*master_, 2);
    // In the backup "again" has used 60. The new client of that name starts from nothing, so those
    // 60 mustn't come back.
    for (const RunningPanel* node : {node_, second_}) use(*node, "again", 30);
    use(*node_, "spreads", 10);
    settle(*master_, 2);
    const std::string backup = backUp(*master_);
    // A panel has something due as long as one of its clients with a reset hasn't been renewed
    // yet. The loop below waits for all three panels, so the renewals are surely later than the
    // backup.
    const auto isDue = [](const RunningPanel* panel) {
      return !column(*panel, "SELECT email FROM client_traffics WHERE reset > 0 AND reset_count = 0").empty();
    };
    while (std::ranges::any_of(std::array{master_, node_, second_}, isDue)) settle(*master_, 1);

    addClients("new", now + 9 * day);
    call(*master_, "/clients/spreads/attach", {{"inboundIds", {far_[1]}}});
    // Neither this inbound nor the clients "new" are in the backup; the new server can know them
    // only from the node.
    const std::int64_t newInbound = addInbound(*master_, "new", test::FreePort(), ids_[0]);
    call(*master_, "/clients/comes/attach", {{"inboundIds", {newInbound}}});
    call(*master_, "/clients/del/again", {});
    // The nodes must hear of the deletion before the name is used again, or they would see one
    // client that was changed rather than two.
    settle(*master_);
    addClient("again", far_);
    call(*master_, "/clients/bulkAdjust", {{"emails", named({"longer", "renewed-longer"})}, {"addDays", 30}});
    call(*master_, "/clients/bulkAdjust", {{"emails", named({"more"})}, {"addBytes", 500}});
    call(*master_, "/clients/bulkDisable", {{"emails", named({"off", "renewed-off"})}});
    // For those who had used up everything, the payment comes first and the reset after it, both
    // since the backup.
    call(*master_, "/clients/bulkAdjust", {{"emails", named({"spent"})}, {"addDays", 30}});
    call(*master_, "/clients/bulkAdjust", {{"emails", named({"spent-more"})}, {"addBytes", 100}});
    call(*master_, "/clients/bulkResetTraffic", {{"emails", named({"spent", "spent-more", "spent-off"})}});
    call(*master_, "/clients/bulkDel", {{"emails", named({"gone"})}});
    for (const json::value& email : named({"leaked"}))
      call(*master_, "/clients/" + UrlEncode(std::string(email.as_string())) + "/renewAccess", {});
    settle(*master_);
    useEverywhere("spent", 40);
    // "spent-more" now has 200 and uses 120. With the quota of the backup, which is 100, he would
    // be cut off.
    useEverywhere("spent-more", 120);
    for (const char* email : {"spreads", "again"}) {
      use(*node_, email, 1);
      // So "spreads" has 10 + 1 + 2 = 13 by now, and the new "again" has 3.
      use(*second_, email, 2);
    }
    use(*node_, "comes", 3);
    call(*master_, "/clients/bulkDisable", {{"emails", named({"spent-off"})}});
    settle(*master_);
    // The order is main server, first node, second node; `expectPaid` relies on it. It is read
    // after the settling, when all have heard of everything.
    for (const RunningPanel* panel : {master_, node_, second_}) paid_.push_back(paidAt(*panel));
    used_ = usedAt(*master_);
    return backup;
  }

  // `main` may be the old server or the new one: both are held to the state that the old one had
  // at the end of the day.
  void expectPaid(const RunningPanel& main) const {
    EXPECT_THAT(paidAt(main), ElementsAreArray(paid_[0]));
    EXPECT_THAT(paidAt(*node_), ElementsAreArray(paid_[1]));
    EXPECT_THAT(paidAt(*second_), ElementsAreArray(paid_[2]));
    EXPECT_EQ(usedAt(main), used_);
    // The backup brings back clients who have been deleted since. They lose their inbounds, and
    // must also carry the mark by which they are cleared away.
    EXPECT_THAT(column(main,
                       "SELECT email FROM clients WHERE sync_orphaned_at = 0 AND id NOT IN "
                       "(SELECT client_id FROM client_inbounds)"),
                testing::IsEmpty())
        << "who was deleted since the backup is deleted again soon";
  }

  // Refreshes the status first, so the answer is of this moment: "waits" while it isn't clear yet
  // who leads, "rests" while another server does, and "replaced" once another has taken over.
  static std::string leadOf(const RunningPanel& panel) {
    return panel.Panel->Wings.Host.Monitor.RefreshStatus().Lead;
  }

  // The panel keeps its ports, as all are on one machine.
  static void restoreByHand(RunningPanel& panel, const std::string& backup) {
    // The panel must have let go of its database before that is replaced.
    panel.Panel.reset();
    const Environment& environment = panel.Environment;
    // In the database's own folder, so that the rename below stays within one file system, where
    // it can succeed.
    const std::string file = environment.GetDBFolderPath() + "/last-night";
    ASSERT_TRUE(WriteFile(file, backup));
    if (environment.IsPostgres()) {
      const Command restore{.Program = "pg_restore",
                            .Arguments = {"--clean", "--if-exists", "--no-owner", "--single-transaction",
                                          "--dbname", environment.GetDBDSN(), file}};
      // pg_restore reports trouble on its error output, so anything there counts as a failure.
      ASSERT_EQ(RunCommand({}, restore)->Errors, "");
    } else {
      ASSERT_TRUE(db::RemoveSQLite(environment.GetDBPath()));
      std::filesystem::rename(file, environment.GetDBPath());
    }
    db::Database database(environment.IsPostgres() ? db::Postgres(environment.GetDBDSN())
                                                   : db::Sqlite(environment.GetDBPath()));
    for (const auto& [key, port] : {std::pair("webPort", panel.Port), {"subPort", panel.SubPort}})
      ASSERT_TRUE(database.Execute("UPDATE settings SET value = ? WHERE key = ?", std::to_string(port), key));
    if (!environment.IsPostgres()) {
      ASSERT_TRUE(store::RenewDataId(database));  // as "migrate-db -restore" does
    }
    // Closed before the panel opens the same database on its restart.
    ASSERT_TRUE(database.Close());
    restart(panel);
  }

  // The first node reports while the second one's new names are on their slow way to the third.
  void reportTogether(const RunningPanel& panel, test::Wire& wireToThird) const {
    // Forgets the pushes that have been before, so the wait below sees a new one.
    wireToThird.Pushes();
    wireToThird.BytesPerSecond = 100;
    const auto second = std::async(std::launch::async, [&] { settle(panel, {ids_[1]}, 2); });
    // Waits until the second node's news is on the wire, when the synchronisation is in the midst
    // of its work. The other condition ends the wait if there was nothing to push.
    while (wireToThird.Pushes().empty() && second.wait_for(10ms) != std::future_status::ready) {
    }
    const auto first = std::async(std::launch::async, [&] { settle(panel, {ids_[0]}, 2); });
    // Gives the first node two seconds to report meanwhile. The wire is freed before the function
    // returns, as the futures of std::async wait for their work when they are destroyed, and that
    // would take very long at 100 bytes a second.
    first.wait_for(2s);
    wireToThird.BytesPerSecond = 0;
  }

  RunningPanel* second_ = nullptr;
  std::int64_t local_ = 0;
  std::vector<std::int64_t> ids_, far_;  // of the nodes, and of an inbound on each
  std::vector<std::vector<std::string>> paid_;  // at the main server and at the nodes
  std::map<std::string, std::int64_t> used_;  // by email
};

TEST_P(MovingTest, ABackupRestoredOnThePageTakesNothingBackWhetherTheOldServerRunsOnOrNot) {
  const std::string backup = liveADay();
  RunningPanel& spare = StartPanel(On(GetParam()));
  // The database of the backup holds the logins of the old server, hence its authorization.
  restoreOnThePage(spare, backup, master_->Authorization);
  // While the old server still runs, the nodes hear from both, and the new one finds out that
  // another leads.
  while (leadOf(spare) == "waits") {
    settle(*master_, 1);
    settle(spare, 1);
  }
  EXPECT_EQ(leadOf(spare), "rests");
  // Nothing has reached the nodes from the outdated copy so far.
  expectPaid(*master_);
  call(spare, "/server/takeOver", {});
  // The new server goes first in each round, so the old one learns from the nodes that it has been
  // replaced.
  for (int i = 0; i < 4; ++i) {
    settle(spare, 1);
    settle(*master_, 1);
  }
  EXPECT_EQ(leadOf(*master_), "replaced");
  expectPaid(spare);
  // The old server has the right numbers as well, as it was merely told to stop leading and not to
  // change anything.
  expectPaid(*master_);
  const json::object order = master_->Post("/clients/bulkAdjust", {{"emails", {"idle-0"}}, {"addDays", 30}});
  EXPECT_FALSE(order.at("success").as_bool()) << "a shop must notice that it still calls the old server";
  // The refused order has left no trace, neither here nor at the nodes.
  expectPaid(*master_);

  // From now on the nodes serve alone, so their traffic is unknown to any main server and has to
  // be collected later.
  endMainServer();
  spare.Panel.reset();
  // The same old backup is restored twice, and each time another node reports first. The result
  // mustn't depend on which one that is.
  for (const std::int64_t first : ids_) {  // the other node is reached later
    RunningPanel& last = StartPanel(On(GetParam()));
    restoreOnThePage(last, backup, master_->Authorization);
    call(last, "/server/takeOver", {});  // rather than to wait for half a minute
    // A bare {first} would be taken for the number of runs, hence the explicit vector.
    settle(last, std::vector{first});
    settle(last);
    expectPaid(last);
    // Ended before the next one starts, so that no two new servers compete for the nodes.
    last.Panel.reset();
  }
}

TEST_P(MovingTest, ABackupRestoredByHandTakesNothingBackOnceTheOldServerHasEnded) {
  const std::string backup = liveADay();
  RunningPanel& spare = StartPanel(On(GetParam()));
  restoreByHand(spare, backup);
  // The restored database has the logins of the old server, so the spare's own no longer fit.
  spare.Authorization = master_->Authorization;
  // A server that came up with an old database by hand gets no hint from the page, and must find
  // out from the nodes that another one leads.
  for (int i = 0; i < 4; ++i) {
    settle(spare, 1);
    settle(*master_, 1);
  }
  EXPECT_EQ(leadOf(spare), "rests");
  expectPaid(*master_);
  endMainServer();
  call(spare, "/server/takeOver", {});
  // Three times the usual number of rounds, as both nodes have to be heard and then told.
  settle(spare, 12);
  expectPaid(spare);
}

TEST_P(MovingTest, WhoHasPaidSinceTheBackupIsServedWhileTheNewServerLearnsOfIt) {
  const UnixMs now = SystemClock();
  const std::vector<std::string> all{"reset", "late", "more", "longer"};
  // "longer" runs out after 1.5 seconds; the others have a month and run out of traffic instead.
  for (const std::string& name : all) addClients(name, now + (name == "longer" ? 1500 : 30 * day));
  settle(*master_);
  // 110 of 100, so by the time of the backup nobody is served for one reason or the other.
  for (const char* name : {"reset", "late", "more"}) useEverywhere(name, 110);
  while (SystemClock() < now + 1600) settle(*master_, 1);
  const auto servedAt = [](const RunningPanel& panel) {
    return column(panel,
                  "SELECT email FROM clients WHERE enable AND id IN (SELECT client_id FROM client_inbounds) "
                  "ORDER BY email");
  };
  EXPECT_THAT(servedAt(*node_), testing::IsEmpty());
  const std::string backup = backUp(*master_);
  call(*master_, "/clients/bulkResetTraffic", {{"emails", named({"reset"})}});
  call(*master_, "/clients/bulkAdjust", {{"emails", named({"more"})}, {"addBytes", 100}});
  call(*master_, "/clients/bulkAdjust", {{"emails", named({"longer"})}, {"addDays", 30}});
  settle(*master_);
  call(*master_, "/clients/bulkResetTraffic", {{"emails", named({"late"})}});  // the server ends right after
  // Checks for at least these names: "late" may or may not be served in between, and both are
  // right. The second node has just the clients that end in "-2".
  const auto expectServed = [&](const std::vector<std::string>& names) {
    std::vector<std::string> onBoth, everybody;
    for (const std::string& name : names) {
      for (const int place : {0, 1, 2}) everybody.push_back(fmt::format("{}-{}", name, place));
      onBoth.push_back(name + "-2");
    }
    EXPECT_THAT(servedAt(*node_), IsSupersetOf(everybody));
    EXPECT_THAT(servedAt(*second_), IsSupersetOf(onBoth));
  };
  // The nodes know these payments before the old server ends, which is why nobody of them may be
  // interrupted later.
  expectServed({"longer", "more", "reset"});
  master_->Panel.reset();

  RunningPanel& spare = StartPanel(On(GetParam()));
  restoreOnThePage(spare, backup, master_->Authorization);
  call(spare, "/server/takeOver", {});
  // Looks after every single report, not just at the end. A server that first sent what its backup
  // says and mended it a moment later would be caught here.
  for (int run = 0; run < 4; ++run)
    for (const std::int64_t id : ids_) {
      settle(spare, {id}, 1);
      SCOPED_TRACE(fmt::format("run {}, node {}", run, id));
      expectServed({"longer", "more", "reset"});
    }
  // By now "late" has to be served as well, although his reset was the last thing the old server
  // did.
  expectServed(all);
  // Four names on three places each.
  EXPECT_THAT(servedAt(spare), SizeIs(12));
  // "more" keeps its 110, as it bought a larger quota without a reset. "reset" and "late" are back
  // at zero, and "longer" never used anything, so they aren't in the map.
  EXPECT_EQ(usedAt(spare),
            (std::map<std::string, std::int64_t>{{"more-0", 110}, {"more-1", 110}, {"more-2", 110}}));
}

// Somebody has used up his quota by the time of the backup, and once more since. Then he pays at the new
// server.
TEST_P(MovingTest, WhoeverPaysAtTheNewServerIsServedWhateverComesBack) {
  addClients("paid", SystemClock() + 30 * day);
  settle(*master_);
  useEverywhere("paid", 110);
  settle(*master_);
  const std::string backup = backUp(*master_);
  call(*master_, "/clients/bulkResetTraffic", {{"emails", named({"paid"})}});
  settle(*master_);
  useEverywhere("paid", 110);
  master_->Panel.reset();
  RunningPanel& spare = StartPanel(On(GetParam()));
  restoreOnThePage(spare, backup, master_->Authorization);
  call(spare, "/server/takeOver", {});
  // The first node can't be reached at first. It knows that 110 were used after the last reset
  // which the old server made, and the new server doesn't hear of that yet.
  EXPECT_TRUE(spare.Panel->Wings.Nodes.Registry.SetEnable(ids_[0], false));
  settle(spare, std::vector{ids_[1]});
  // This reset is later than everything that the first node remembers, so what the node reports on
  // its return mustn't count.
  call(spare, "/clients/bulkResetTraffic", {{"emails", named({"paid"})}});
  EXPECT_TRUE(spare.Panel->Wings.Nodes.Registry.SetEnable(ids_[0], true));
  // Nobody may be switched off, and nothing may be left of the old traffic, on the main server or
  // either node.
  const auto expectServed = [&](const RunningPanel& main, const char* when) {
    for (const RunningPanel* panel : std::array<const RunningPanel*, 3>{&main, node_, second_})
      EXPECT_THAT(column(*panel, "SELECT email FROM client_traffics WHERE NOT enable OR up > 0"),
                  testing::IsEmpty())
          << when;
  };
  settle(spare);
  expectServed(spare, "the other node is back");

  restart(*master_);
  const runtime::Leadership& leadership = master_->Panel->Wings.Runtime.Leadership;
  // The old server still believes in the 110 and must not speak to the nodes before it knows
  // whether it leads.
  EXPECT_FALSE(leadership.IsReady())
      << "jobs for nodes would begin, and tell them what was used by the backup";
  settle(*master_, 2);
  settle(spare, 2);
  EXPECT_FALSE(leadership.Leads());
  expectServed(spare, "the old server is back");
  // Even when it takes over on purpose, it must first learn from the nodes of the reset that was
  // made without it.
  call(*master_, "/server/takeOver", {});
  settle(*master_);
  expectServed(*master_, "it leads again");
}

// Of three nodes, the first hears of all changes since the backup, the second of the earlier ones only, and
// the third of none. Panels ask all their nodes at once.
TEST_P(MovingTest, TheLatestThatAnyNodeKnowsOfAClientCountsWhicheverReportsFirst) {
  RunningPanel& third = StartPanel();
  // The third node is reached through a wire that the test can slow down and watch.
  test::Wire wire(third.Port);
  ids_.push_back(connect(request(third, wire.Port())));
  far_.push_back(addInbound(*master_, "far2", test::FreePort(), ids_.back()));
  // Each list is the order in which the nodes report to the new server. The empty one stands for
  // all at once.
  const std::vector<std::vector<std::size_t>> orders{{0, 1, 2}, {1, 0, 2}, {2, 1, 0}, {}};
  for (const std::vector<std::size_t>& order : orders) {
    // The names of a round end in its order, such as "keys012". The clients of earlier rounds are
    // still there, so the names have to differ.
    const std::string round = order.empty() ? "together" : fmt::format("{}", fmt::join(order, ""));
    const auto named = [&](const char* name) { return name + round; };
    // The form is fetched first and only the named fields are replaced, as the update takes a
    // whole client and would otherwise lose the rest.
    const auto change = [&](const std::string& email, const json::object& changes) {
      json::object form = master_->Get("/clients/get/" + email).at("obj").at("client").as_object();
      for (const auto& [key, value] : changes) form[key] = value;
      call(*master_, "/clients/update/" + email, form);
    };
    for (const char* name : {"keys", "on", "off", "renamed", "twice", "paid"}) addClient(named(name), far_);
    change(named("off"), {{"enable", false}});
    settle(*master_);
    const std::string backup = backUp(*master_);

    // A node that is switched off isn't told of the changes that follow. The backup is older, so
    // all nodes are on again in the new server.
    const auto leave = [&](std::size_t place) {
      EXPECT_TRUE(master_->Panel->Wings.Nodes.Registry.SetEnable(ids_[place], false));
    };
    // In the first turn the third node is left out, in the second also the second one. So the
    // second knows the state in the middle, and just the first knows the end.
    for (const bool isFirst : {true, false}) {
      leave(isFirst ? 2 : 1);
      if (isFirst) addClient(named("new"), {far_[0], far_[1]});
      for (const char* name : {"keys", "new"}) call(*master_, "/clients/" + named(name) + "/renewAccess", {});
      // Both clients end up as they are in the backup, with another state in between: "on" goes
      // from on to off and on again. The latest value can't be told from its look, just from when
      // it was set.
      change(named("on"), {{"enable", !isFirst}});
      change(named("off"), {{"enable", isFirst}});
      // One client is renamed to b and then to c, the other to z and back, so the nodes know the
      // same client by different names.
      change(named(isFirst ? "renamed" : "b"), {{"email", named(isFirst ? "b" : "c")}});
      change(named(isFirst ? "twice" : "z"), {{"email", named(isFirst ? "z" : "twice")}});
      // The quota goes from 1000 to 7000 and back, and the IP limit from 0 to 3 and back. Taking
      // the larger value, or the one that differs from the backup, would be wrong.
      change(named("paid"), {{"totalGB", isFirst ? 7000 : 1000}, {"limitIp", isFirst ? 3 : 0}});
      settle(*master_);
    }
    std::vector<std::string> wanted = paidAt(*master_);
    master_->Panel.reset();

    RunningPanel& spare = StartPanel(On(GetParam()));
    restoreOnThePage(spare, backup, master_->Authorization);
    call(spare, "/server/takeOver", {});
    // The new server is the main one in the next round, so the changes go on from what it has
    // learnt.
    master_ = &spare;
    // One node at a time, with three rounds each, so the new server has acted on one node's word
    // before it hears the next.
    for (const std::size_t place : order) settle(spare, {ids_[place]}, 3);
    if (order.empty()) reportTogether(spare, wire);
    settle(spare);
    for (const RunningPanel* panel : std::array<const RunningPanel*, 3>{&spare, node_, second_})
      EXPECT_THAT(paidAt(*panel), ElementsAreArray(wanted)) << round;
    // The "new" clients have inbounds on the first two nodes only, so the third mustn't get them.
    std::erase_if(wanted, [](const std::string& client) { return client.starts_with("new"); });
    EXPECT_THAT(paidAt(third), ElementsAreArray(wanted)) << round;
  }
}

// Their line was bad when the backup was made, so the new server hears of its nodes only after a while.
TEST_P(MovingTest, AnOrderWaitsForWhatTheNodesKnowAsLongAsTheNewServerMayNotAskThem) {
  const UnixMs now = SystemClock();
  addClients("paid", now + day);
  settle(*master_);
  // The backup is to say that no node can be reached, although all can. The settling after it puts
  // the old server right again.
  ASSERT_TRUE(master().Storage.Database.Execute("UPDATE nodes SET status = 'offline'"));
  const std::string backup = backUp(*master_);
  settle(*master_);
  // This year is known to the old server and the nodes, but not to the backup.
  call(*master_, "/clients/bulkAdjust", {{"emails", named({"paid"})}, {"addDays", 365}});
  settle(*master_);
  master_->Panel.reset();

  RunningPanel& spare = StartPanel(On(GetParam()));
  restoreOnThePage(spare, backup, master_->Authorization);
  for (const std::int64_t id : ids_) probe(spare, id);
  app::Panel& panel = *spare.Panel;
  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  const std::vector<app::PeriodicJob> jobs = app::PeriodicJobs(panel, hub, notify);
  // Runs just the job that finds out who leads. The nodes can be reached by now, but the new
  // server may not ask them yet.
  std::ranges::find(jobs, "who leads the nodes", &app::PeriodicJob::Name)->Run(Context());
  ASSERT_EQ(leadOf(spare), "waits");
  EXPECT_FALSE(panel.Wings.Nodes.TrafficSyncJob.HasReports());

  const std::string order = "POST /panel/api/clients/bulkAdjust";
  const std::string headers =
      spare.Authorization + "Content-Type: application/json\r\nIdempotency-Key: order-4711\r\n";
  const std::string body = CompactJson(json::object{{"emails", named({"paid"})}, {"addDays", 30}});
  // This customer sends an order and hangs up without waiting for the answer, which can't come
  // yet.
  test::Line impatient(spare.Port);
  impatient.Send(fmt::format("{} HTTP/1.1\r\nHost: panel\r\n{}Content-Length: {}\r\n\r\n{}", order, headers,
                             body.size(), body));
  // The same order once more with the same key, as a shop does when it has got no answer. It runs
  // beside the test, because it blocks until the nodes have been heard.
  const auto repeated =
      std::async(std::launch::async, [&] { return test::Ask(spare.Port, order, headers, body); });
  impatient.Close();
  // Only now may the server ask the nodes, and the order can be carried out on top of what they
  // know.
  ASSERT_TRUE(panel.Wings.Runtime.Leadership.TakeOver());
  while (repeated.wait_for(10ms) != std::future_status::ready)
    panel.Wings.Nodes.TrafficSyncJob.Run(Context());
  settle(spare);
  for (const RunningPanel* one : std::array<const RunningPanel*, 3>{&spare, node_, second_})
    EXPECT_THAT(column(*one, "SELECT DISTINCT '' || expiry_time FROM clients"),
                ElementsAreArray({std::to_string(now + (1 + 365 + 30) * day)}));
}

TEST_P(MovingTest, ACopyForTryingReachesNobodyUntilItTakesOver) {
  // Stands for Telegram, Discord and the LDAP server at once and counts who connects, so a single
  // number tells whether the copy has turned to anybody.
  const test::SmallServer outside([](test::Peer& peer) {
    while (peer.ReadRequest()) peer.Write(test::HttpAnswer("{}"));
  });
  const std::string port = std::to_string(outside.Port());
  const auto switchAll = [&](const std::string& isOn) {
    EXPECT_TRUE(master().Storage.Settings.SetAll({{"tgBotEnable", isOn},
                                                  {"tgBotToken", "1:token"},
                                                  {"tgBotChatId", "1"},
                                                  {"discordBotEnable", isOn},
                                                  {"discordBotToken", "token"},
                                                  {"ldapEnable", isOn},
                                                  {"ldapHost", "127.0.0.1"},
                                                  {"ldapPort", port}}));
  };
  addClient("ann", {local_, far_[0]});
  settle(*master_);
  // All is switched on just while the backup is made. The old server has it off again afterwards,
  // so the connections counted are those of the copy.
  switchAll("true");
  const std::string backup = backUp(*master_);
  switchAll("false");

  auto variables = On(GetParam());
  for (const char* name : {"TOLVI_TELEGRAM_API", "TOLVI_DISCORD_API"})
    variables[name] = "http://127.0.0.1:" + port;
  variables["TOLVI_DISCORD_GATEWAY"] = "ws://127.0.0.1:" + port + "/";
  RunningPanel& spare = StartPanel(variables);
  // The copy is restored for a trial, so it rests from the start and needn't find out who leads.
  restoreOnThePage(spare, backup, master_->Authorization, "?trial=true");
  EXPECT_EQ(leadOf(spare), "rests");
  // An order that takes effect in the copy itself but must not reach the node.
  call(spare, "/clients/bulkDisable", {{"emails", {"ann"}}});
  app::Panel& panel = *spare.Panel;
  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  notify.ReloadTelegram();
  notify.ReloadDiscord();
  const std::vector<app::PeriodicJob> jobs = app::PeriodicJobs(panel, hub, notify);
  // Every job runs once, so each one that could reach somebody outside has had its chance.
  for (const app::PeriodicJob& job : jobs) job.Run(Context());
  settle(spare);
  settle(*master_);
  const auto isServed = [&] { return column(*node_, "SELECT email FROM clients WHERE enable"); };
  // The node still follows the old server, for which "ann" is enabled.
  EXPECT_THAT(isServed(), ElementsAreArray({"ann"}));
  EXPECT_EQ(outside.Connections(), 0);
  EXPECT_EQ(leadOf(spare), "rests");

  // From here on the order given during the trial counts, and the node switches "ann" off.
  call(spare, "/server/takeOver", {});
  settle(spare);
  EXPECT_THAT(isServed(), testing::IsEmpty());
  std::ranges::find(jobs, "who leads the nodes", &app::PeriodicJob::Name)->Run(Context());  // starts the bots
  while (!outside.Connections()) std::this_thread::sleep_for(10ms);
}

TEST_ON_BOTH_ENGINES(MovingTest);

}  // namespace
