// A master keeps its nodes in step, whatever happens to the panels and to the connections between them.
#include <future>
#include <random>
#include <regex>
#include <thread>

#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "base/random.h"
#include "base/text/text.h"
#include "model/inbounds/tags.h"
#include "runtime/node/headers.h"
#include "support/agreement.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/standin_core.h"
#include "support/warnings.h"

namespace {

using test::RunningPanel;
using test::Wire;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Everything that a synchronization may change, as text.
std::string stateOf(const RunningPanel& panel) {
  // The rows are read in a fixed order, so equal states give equal texts. As updated_at is among
  // the columns, a client that is written again with the same values but a new time counts as a
  // change, too.
  std::string state;
  for (const char* sql :
       {"SELECT id || tag || port || remark || up || down || total || expiry_time || settings FROM inbounds "
        "ORDER "
        "BY id",
        "SELECT id || email || comment || total_gb || expiry_time || updated_at FROM clients ORDER BY id",
        "SELECT client_id || ':' || inbound_id FROM client_inbounds ORDER BY client_id, inbound_id",
        "SELECT email || ' ' || up || '/' || down || '/' || total FROM client_traffics ORDER BY email",
        "SELECT email || node_id || '/' || up || '/' || down FROM node_client_traffics ORDER BY email, "
        "node_id"})
    state += Join(panel.Panel->Wings.Storage.Database.Query<std::string>(sql).value(), "\n") + "\n\n";
  return state;
}

// Charges the client directly on that panel, as if a core had counted the bytes. The other panels
// learn of it by a synchronization.
void use(const RunningPanel& panel, const std::string& email, std::int64_t up, std::int64_t down) {
  EXPECT_TRUE(panel.Panel->Wings.Traffic.Charge.AddTraffic({}, {{.Email = email, .Up = up, .Down = down}}));
}

// The master leads node_ through a line that a test can cut. Tests change one panel or both, call
// sync as often as the changes need to go both ways, and compare what the databases hold. What was
// sent or counted is thus in the hands of the test.
class NodeSyncTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    NodePanelsTest::SetUp();
    if (IsSkipped()) return;
    // The master gets the port of the wire, not that of the node. So a test can cut the line, lose
    // answers, or act at the moment when the node has just reported.
    wire_.emplace(node_->Port);
    id_ = connect(request(*node_, wire_->Port()));
  }

  // The subscription follows from the name: "ann" gets "subann". Tests that send the client's form
  // later must repeat it, also after a renaming, or he would get another subscription.
  void addClient(const std::string& email, const json::array& inbounds) {
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"subId", "sub" + email}}},
          {"inboundIds", inbounds}});
  }

  // What the client has used according to the master, as "up/down". It is empty if the master has
  // no row for him, so a lost row differs from "0/0".
  std::string row(const std::string& email) {
    return Join(
        column(*master_, "SELECT up || '/' || down FROM client_traffics WHERE email = '" + email + "'"), " ");
  }

  // Until both main panels of the node know what either has changed there.
  void settle(RunningPanel& other, std::int64_t idAtOther) {
    // A change goes from one main panel to the node in that panel's turn, and from the node to the
    // other one in the other's turn. What is found out last in one round is taken over in the
    // next, hence several rounds.
    for (int i = 0; i < 3; ++i) {
      sync(id_);
      sync(other, idAtOther);
    }
  }

  // Created in SetUp, as the node's port isn't known before.
  std::optional<Wire> wire_;
  // The node's id at the master. Another main panel has an id of its own for the same node.
  std::int64_t id_ = 0;
};

TEST_P(NodeSyncTest, OnePanelLeadsAnother) {
  // The node's own inbound is taken over with its clients.
  const std::int64_t own = addInbound(*node_, "own", test::FreePort());
  call(*node_, "/clients/add", {{"client", {{"email", "old"}, {"enable", true}}}, {"inboundIds", {own}}});
  use(*node_, "old", 5, 6);
  sync(id_);
  // What the client had used before the node was led is charged to him as well.
  EXPECT_EQ(row("old"), "5/6");

  // One client on both panels has one usage.
  const std::int64_t here = addInbound(*master_, "here", test::FreePort());
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  addClient("ann", {here, far});
  sync(id_);
  EXPECT_THAT(there("SELECT email FROM clients ORDER BY email"), ElementsAre("ann", "old"));
  use(*node_, "ann", 100, 0);
  // The client uses 100 bytes on the node and 20 up and 1 down here. The master adds them up:
  // 120/1.
  use(*master_, "ann", 20, 1);
  sync(id_);
  EXPECT_EQ(row("ann"), "120/1");

  // What changes while the node is away reaches it when it is back.
  wire_->Now = Wire::State::CutOff;
  call(*master_, "/clients/update/ann", {{"email", "anna"}, {"enable", true}, {"totalGB", 700}});
  call(*master_, "/clients/del/old", {});
  // The failed probe tells the master that the node is away. The synchronization after it then has
  // nobody to report, instead of failing.
  probe(id_);
  EXPECT_TRUE(sync(id_).ActiveEmails.empty());
  // What the node held only in memory is gone, too, so the changes must come from the master's
  // database.
  restart(*node_);
  wire_->Now = Wire::State::Sound;
  probe(id_);
  sync(id_);
  // The join leaves out who is on no inbound, as the node may keep the row of a deleted client for
  // a while.
  EXPECT_THAT(there("SELECT email || total_gb FROM clients JOIN client_inbounds ON client_id = clients.id"),
              ElementsAre("anna700"));

  // These rounds bring the panels to rest. The call of Pushes after them drops what was sent until
  // now, so that the list below holds only what is sent at rest.
  for (int i = 0; i < 3; ++i) sync(id_);
  wire_->Pushes();
  const std::string atRest[] = {stateOf(*master_), stateOf(*node_)};
  // Ten further rounds must neither send nor write anything. Otherwise two panels that agree would
  // keep each other busy for ever.
  for (int i = 0; i < 10; ++i) sync(id_);
  EXPECT_THAT(wire_->Pushes(), IsEmpty());
  EXPECT_EQ(stateOf(*master_), atRest[0]);
  EXPECT_EQ(stateOf(*node_), atRest[1]);
}

TEST_P(NodeSyncTest, ACopyInTheSameSubscriptionStaysApartFromTheOriginal) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  const std::int64_t next = addInbound(*master_, "next", test::FreePort(), id_);
  addClient("ann", {far});
  sync(id_);
  // Drops the warnings of the preparation, so that the check at the end is about the copy alone.
  test::NewWarnings();
  auto& bulk = master_->Panel->Wings.Changes.BulkClients;
  // The copy gets a name of its own but keeps the subscription of the original. Who recognizes
  // clients by the subscription alone would take the two for one.
  const std::string copy = bulk.CopyInboundClients({.From = far, .To = next})->Added.at(0);
  sync(id_);
  EXPECT_THAT(there("SELECT email || sub_id FROM clients ORDER BY id"),
              ElementsAre("annsubann", copy + "subann"));
  // The original uses 5 bytes up and the copy 7 bytes down. If their counters were mixed up or
  // joined, it would show in either half of the result.
  use(*node_, "ann", 5, 0);
  use(*node_, copy, 0, 7);
  for (int i = 0; i < 3; ++i) sync(id_);
  EXPECT_EQ(row("ann") + " " + row(copy), "5/0 0/7");
  // The keys are compared in the order of creation, so an exchange of the two would be noticed as
  // well.
  EXPECT_EQ(column(*master_, "SELECT uuid FROM clients ORDER BY id"),
            there("SELECT uuid FROM clients ORDER BY id"));
  EXPECT_THAT(test::NewWarnings(), IsEmpty());
}

TEST_P(NodeSyncTest, WhoWasSwitchedOffByHandComesBackWithNoReset) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  // The names tell what happens to each client besides using up his quota. "ended" is the one to
  // whom nothing else happens, and for "unknown" the reason of his end is erased.
  const json::array all = {"ended", "off", "off-and-on", "off-by-form", "off-there", "unknown"};
  for (const json::value& email : all)
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"totalGB", 5}}}, {"inboundIds", {far}}});
  // Limits are enforced before each synchronization, as in a running panel, first on the node and
  // then here. Several rounds let an end or a return that one panel decides reach the other.
  const auto settle = [&] {
    for (int i = 0; i < 3; ++i) {
      for (const RunningPanel* panel : {node_, master_}) panel->Panel->Wings.Traffic.Charge.EnforceLimits();
      sync(id_);
    }
  };
  // Both panels must agree before the traffic is added: each client then uses 5 of his 5 bytes,
  // and is ended for it.
  const auto useUp = [&] {
    settle();
    for (const json::value& email : all) use(*node_, std::string(email.as_string()), 5, 0);
    settle();
  };
  const auto expectServed = [&](const auto& emails) {
    for (const RunningPanel* panel : {node_, master_})
      EXPECT_THAT(column(*panel, "SELECT email FROM clients WHERE enable ORDER BY email"), emails);
  };
  // He is switched off while he still has bytes left; the three below are switched off after their
  // quota has ended them. A reset must respect both.
  call(*master_, "/clients/update/off-by-form",
       {{"email", "off-by-form"}, {"enable", false}, {"totalGB", 5}});
  useUp();
  expectServed(IsEmpty());

  // The last word counts: "off-and-on" is switched off and on again by hand while his quota is
  // used up, so that afterwards nothing but the quota holds him back.
  call(*master_, "/clients/bulkDisable", {{"emails", {"off", "off-and-on", "off-there"}}});
  call(*master_, "/clients/bulkEnable", {{"emails", {"off-and-on"}}});
  // Switched off on the node, so the master has to learn from a report that this was a decision
  // and no end by quota.
  call(*node_, "/clients/update/off-there", {{"email", "off-there"}, {"enable", false}, {"totalGB", 4}});
  // First the master resets, then the node. Everybody has to be used up again before the second
  // reset, or there would be nothing for it to undo.
  for (const RunningPanel* panel : {master_, node_}) {
    useUp();
    // An earlier version has noted no reason.
    ASSERT_TRUE(master().Storage.Database.Execute(
        "UPDATE client_traffics SET ended_by = '' WHERE email = 'unknown'"));
    call(*panel, "/clients/bulkResetTraffic", {{"emails", all}});
    settle();
    // With no reason noted, "unknown" is treated like somebody whom his quota has ended, and comes
    // back. The four who were switched off by hand, less the one switched on again, stay away.
    expectServed(ElementsAre("ended", "off-and-on", "unknown"));
  }
  // To switch him on by hand is what brings him back. His counter was set to zero before, so the
  // limits don't end him again.
  call(*node_, "/clients/bulkEnable", {{"emails", {"off"}}});
  settle();
  expectServed(ElementsAre("ended", "off", "off-and-on", "unknown"));
}

TEST_P(NodeSyncTest, AResetOnOneOfTwoMainPanelsCountsOnBoth) {
  addClient("ann", {addInbound(*master_, "far", test::FreePort(), id_)});
  sync(id_);
  RunningPanel& other = StartPanel();
  // The second main panel reaches the node directly, not through the wire.
  const std::int64_t idAtOther = connect(other, request(*node_, node_->Port));
  settle(other, idAtOther);
  const auto expectUsed = [&](const char* used) {
    for (const RunningPanel* panel : {master_, &other})
      EXPECT_THAT(column(*panel, "SELECT up || '/' || down FROM client_traffics"), ElementsAre(used));
  };
  // Both main panels charge what was used on the node they share, so each shows the full 100/20.
  use(*node_, "ann", 100, 20);
  settle(other, idAtOther);
  expectUsed("100/20");
  for (const RunningPanel* panel : {master_, &other}) {
    // Each main panel resets once. If the other one missed the first reset, it would show 105/220
    // instead of 5/200; if it missed the second, 10/400.
    call(*panel, "/clients/resetTraffic/ann", {});
    use(*node_, "ann", 5, 200);
    settle(other, idAtOther);
    expectUsed("5/200");
  }
}

// One main panel lets him in again on the node and then resets his traffic there. The other one hears from
// the node in between, and has something to push.
TEST_P(NodeSyncTest, AResetCountsAlsoOnAMainPanelThatPushesAtThatMoment) {
  addClient("dave", {addInbound(*master_, "far", test::FreePort(), id_)});
  call(*master_, "/clients/update/dave", {{"email", "dave"}, {"enable", true}, {"totalGB", 100}});
  RunningPanel& other = StartPanel();
  // The other main panel gets a line of its own, so that the two can be let through to the node
  // one after the other.
  Wire line(node_->Port);
  const std::int64_t idAtOther = connect(other, request(*node_, line.Port()));
  settle(other, idAtOther);
  // This uses up the whole quota of 100, so he is ended on all three panels before the lines fail.
  use(*node_, "dave", 100, 0);
  settle(other, idAtOther);
  wire_->Now = line.Now = Wire::State::CutOff;
  call(*master_, "/clients/resetTraffic/dave", {});
  // The limit gives the other panel something to push. Its form is from before the reset, so it
  // might end him again or bring back his old usage.
  call(other, "/clients/update/dave", {{"email", "dave"}, {"totalGB", 100}, {"limitIp", 3}});
  wire_->Now = Wire::State::Sound;
  probe(id_);
  // The first half of the master's work: the node gets its changes. The synchronization that
  // brings the rest follows in the callback below, after the node has reported to the other panel.
  EXPECT_EQ(reconcile(id_), "");
  // The callback may run on another thread, hence the atomic. It must act once only, as the later
  // rounds cause reports on the same line as well.
  std::atomic<bool> isFirst = true;
  line.Reported = [&] {
    if (isFirst.exchange(false)) sync(id_);
  };
  line.Now = Wire::State::Sound;
  probe(other, idAtOther);
  sync(other, idAtOther);
  settle(other, idAtOther);
  // The other panel's change has to arrive in spite of the reset, not be dropped together with its
  // old figures. The empty text in front turns the number into text, as column reads texts.
  EXPECT_THAT(there("SELECT '' || limit_ip FROM clients"), ElementsAre("3"));
  // Nothing used and no reason for an end, on all three panels. "dave 100 quota" on one of them
  // would mean that the push has undone the reset.
  for (const RunningPanel* panel : {master_, &other, node_})
    EXPECT_THAT(column(*panel, "SELECT email || ' ' || up || ' ' || ended_by FROM client_traffics"),
                ElementsAre("dave 0 "));
}

TEST_P(NodeSyncTest, AResetReachesWhomTheOtherMainPanelHasJustRenamed) {
  addClient("dave", {addInbound(*master_, "far", test::FreePort(), id_)});
  call(*master_, "/clients/update/dave", {{"email", "dave"}, {"enable", true}, {"totalGB", 100}});
  RunningPanel& other = StartPanel();
  const std::int64_t idAtOther = connect(other, request(*node_, node_->Port));
  settle(other, idAtOther);
  use(*node_, "dave", 100, 0);
  settle(other, idAtOther);
  const char* const state = "SELECT email || ' ' || up || ' ' || ended_by FROM client_traffics";
  EXPECT_THAT(column(*master_, state), ElementsAre("dave 100 quota"));
  std::promise<void> isReset;
  // Holds back the node's report to the master until the reset has been ordered. The future is
  // shared, so that the callback can wait at every report; after the first time it returns at
  // once.
  wire_->Reported = [reset = isReset.get_future().share()] { reset.wait(); };  // or it hears of the new name
  // The node gets the new name from the other panel while the master still says "dave". So the
  // reset that follows names somebody whom the node no longer has under that name.
  call(other, "/clients/update/dave", {{"email", "david"}, {"enable", true}, {"totalGB", 100}});
  call(*master_, "/clients/resetTraffic/dave", {});
  // Must come before the next synchronization of the master, whose report would wait for it
  // without end.
  isReset.set_value();
  settle(other, idAtOther);
  for (const RunningPanel* panel : {master_, &other, node_})
    EXPECT_THAT(column(*panel, state), ElementsAre("david 0 "));
  // The reset must not stay in the queue either, or it would be repeated later and forgive what he
  // uses from then on.
  EXPECT_THAT(column(*master_, "SELECT email FROM node_pending_resets"), IsEmpty());
}

TEST_P(NodeSyncTest, ManyResetsReachWhoeverWasJustRenamedOnTheNode) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  json::array emails;
  // So many that the reset is a matter of many clients at once, of whom a single one is known to
  // the node under another name.
  for (int i = 0; i < 40; ++i) emails.push_back(fmt::format("c{}", i).c_str());
  for (const json::value& email : emails)
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"totalGB", 100}}}, {"inboundIds", {far}}});
  // The names are read from the node, as one of them differs from that at the master by the second
  // call.
  const auto useAll = [&](std::int64_t bytes) {
    for (const std::string& email : there("SELECT email FROM clients")) use(*node_, email, bytes, 0);
  };
  sync(id_);
  useAll(100);
  sync(id_);
  // The master still knows him as "c7" when it orders the reset, and names him so.
  call(*node_, "/clients/update/c7", {{"email", "carl"}, {"enable", true}, {"totalGB", 100}});
  call(*master_, "/clients/bulkResetTraffic", {{"emails", emails}});
  for (int i = 0; i < 2; ++i) sync(id_);
  useAll(3);
  for (int i = 0; i < 2; ++i) sync(id_);
  for (const RunningPanel* panel : {master_, node_}) {
    // One line for all forty: 3 bytes used and no reason for an end. A reset that was missed would
    // add "103", and one that was made twice might add "0".
    EXPECT_THAT(column(*panel, "SELECT DISTINCT up || ended_by FROM client_traffics"), ElementsAre("3"));
    // Asked for by name, so that the renamed one can't be absent from the line above without
    // notice.
    EXPECT_THAT(column(*panel, "SELECT up FROM client_traffics WHERE email = 'carl'"), ElementsAre("3"));
  }
  EXPECT_THAT(column(*master_, "SELECT email FROM node_pending_resets"), IsEmpty());
}

TEST_P(NodeSyncTest, AnOldResetReachesWhoIsRenamedOnTheNodeWhileItIsBroughtUpToDate) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  addClient("dave", {far});
  sync(id_);
  use(*node_, "dave", 100, 0);
  sync(id_);
  wire_->Now = Wire::State::CutOff;
  call(*master_, "/clients/resetTraffic/dave", {});
  // Makes the reset look as if it had been waiting for long, without the test having to wait.
  ASSERT_TRUE(master().Storage.Database.Execute(
      "UPDATE node_pending_resets SET queued_at = queued_at - 60000000000"));
  // Renames him as soon as the node has reported for the first time after the outage. The master
  // then works with a report that has his old name. The flag lives in the callback itself, which
  // is why that is mutable.
  wire_->Reported = [&, isRenamed = false]() mutable {
    if (!std::exchange(isRenamed, true))
      call(*node_, "/clients/update/dave", {{"email", "david"}, {"enable", true}});
  };
  wire_->Now = Wire::State::Sound;
  probe(id_);
  for (int i = 0; i < 3; ++i) sync(id_);
  for (const RunningPanel* panel : {master_, node_})
    EXPECT_THAT(column(*panel, "SELECT email || ' ' || up FROM client_traffics"), ElementsAre("david 0"));
  // The old reset has found him under his new name and is done with. If it stayed, it would hit
  // him again later.
  EXPECT_THAT(column(*master_, "SELECT email FROM node_pending_resets"), IsEmpty());
}

TEST_P(NodeSyncTest, WhenAllAreResetNobodyKeepsHisUsageOrIsForgivenWhatComesAfterIt) {
  // Six kinds of changes run at the same time as the reset, on 5 clients each. They take the
  // numbers 0 to 29, and the clients from c30 on are left alone.
  constexpr int many = 450, changed = 5;  // of each kind
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  const auto clientOf = [&](const std::string& email) {
    return json::object{
        {"client", {{"email", email}, {"enable", true}, {"totalGB", 1000}, {"subId", "sub" + email}}},
        {"inboundIds", {far}}};
  };
  json::array clients;
  for (int i = 0; i < many; ++i) clients.push_back(clientOf(fmt::format("c{}", i)));
  EXPECT_EQ(test::Ask(master_->Port, "POST /panel/api/clients/bulkCreate",
                      master_->Authorization + "Content-Type: application/json\r\n", CompactJson(clients))
                .Status,
            200);
  for (int i = 0; i < 2; ++i) sync(id_);
  // Charges all of them in one call, so that a large part of the clients can use something right
  // after their reset.
  const auto useAll = [&](const std::vector<std::string>& emails, std::int64_t bytes) {
    std::vector<ClientTraffic> used;
    for (const std::string& email : emails) used.push_back({.Email = email, .Up = bytes});
    EXPECT_TRUE(node().Traffic.Charge.AddTraffic({}, used));
  };
  useAll(there("SELECT email FROM clients"), 100);
  sync(id_);
  // Everybody must have 100 bytes at the master before the reset. Otherwise a usage that is
  // reported late would look like one that was kept.
  ASSERT_THAT(column(*master_, "SELECT DISTINCT up FROM client_traffics"), ElementsAre("100"));

  // Sent by Post and not checked, as the change may meet another one that is under way. What
  // counts is the end state.
  const auto rename = [](const RunningPanel& panel, const std::string& email) {
    panel.Post("/clients/update/" + email,
               {{"email", "new-" + email}, {"enable", true}, {"totalGB", 1000}, {"subId", "sub" + email}});
  };
  const std::function<void(int)> changes[] = {
      [&](int i) { rename(*master_, fmt::format("c{}", i)); },
      [&](int i) { rename(*node_, fmt::format("c{}", i)); },
      [&](int i) { master_->Post(fmt::format("/clients/del/c{}", i), {}); },
      [&](int i) { node_->Post(fmt::format("/clients/del/c{}", i), {}); },
      [&](int i) { master_->Post("/clients/add", clientOf(fmt::format("added{}", i))); },
      [&](int i) {
        // A reset of his own and a larger quota meet the reset of all. He must come out with zero,
        // as he uses nothing afterwards.
        const json::array one{fmt::format("c{}", i).c_str()};
        master_->Post("/clients/bulkResetTraffic", {{"emails", one}});
        master_->Post("/clients/bulkAdjust", {{"emails", one}, {"addBytes", 10}});
      }};
  {
    // The threads live in this block, so that they are finished before the panels are compared.
    std::vector<std::jthread> others;
    int first = 0;
    for (const auto& change : changes) {
      // The number is copied, as it goes on to the next five while the thread may just be
      // starting. The change itself is referred to, as it outlives the threads.
      others.emplace_back([&change, first] {
        for (int i = first; i < first + changed; ++i) change(i);
      });
      first += changed;
    }
    // Synchronizes without a pause during the reset, so that reports arrive between its steps. It
    // goes on until the thread is destroyed at the end of the block, which asks it to stop and
    // waits for it.
    others.emplace_back([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) sync(id_);
    });
    call(*master_, "/clients/resetAllTraffics", {});
    // Whom no thread touches. The clients were created in order with ids from 1, so ids above 30
    // are c30 to c449, 420 of them.
    std::vector<std::string> left =
        column(*master_, fmt::format("SELECT email FROM clients WHERE id > {} AND id <= {}", first, many));
    // Waits for each client until the node has set him to zero, and has him use 7 bytes at once.
    // The number of rounds is limited, so that a reset which never arrives fails the test instead
    // of hanging it.
    for (int i = 0; i < 10'000 && !left.empty(); ++i) {
      const auto reset = there("SELECT email FROM client_traffics WHERE up = 0");
      const std::unordered_set<std::string> done(reset.begin(), reset.end());
      // Brings those who still wait to the front. The part that is returned are those who have
      // just been reset; they are charged and then cut off the list.
      const auto ready =
          std::ranges::partition(left, [&](const auto& email) { return !done.contains(email); });
      useAll({ready.begin(), ready.end()}, 7);
      left.erase(ready.begin(), ready.end());
    }
    // The last thread is left out: it is the one that synchronizes, and would not end before it is
    // asked to.
    for (std::size_t i = 0; i + 1 < others.size(); ++i) others[i].join();
  }
  for (int i = 0; i < 4; ++i) sync(id_);
  // Counts the clients by what they have used. At zero are 25: ten who were renamed, five added,
  // five reset on their own, and c20 to c24, who were left as they were; ten were deleted. At 7
  // are the 420 others. A missed reset would show 107, a repeated one more zeros.
  for (const RunningPanel* panel : {master_, node_})
    EXPECT_THAT(column(*panel,
                       "SELECT up || ' ' || count(*) FROM client_traffics WHERE email IN "
                       "(SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id) "
                       "GROUP BY up ORDER BY up"),
                ElementsAre(fmt::format("0 {}", 5 * changed), fmt::format("7 {}", many - 6 * changed)));
  EXPECT_THAT(column(*master_, "SELECT email FROM node_pending_resets"), IsEmpty());
}

TEST_P(NodeSyncTest, WhoeverHasPaidIsServedOnHisNodesAtOnce) {
  const std::int64_t here = addInbound(*master_, "here", test::FreePort());
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  call(*master_, "/clients/add",
       {{"client", {{"email", "ann"}, {"enable", true}, {"totalGB", 10}}}, {"inboundIds", {here, far}}});
  for (int i = 0; i < 2; ++i) sync(id_);
  // Whether the only client is switched on at the node.
  const auto isServedThere = [&] { return there("SELECT email FROM clients WHERE enable").size() == 1; };
  // The first round pays by a reset, the second by 10 more bytes. The second starts from zero
  // thanks to the first.
  for (const bool isReset : {true, false}) {
    // Of the quota of 10, he uses 4 bytes on the node and 6 here. Neither panel has counted 10 by
    // itself; it is the master that sees the sum and ends him, on the node as well.
    use(*node_, "ann", 4, 0);
    sync(id_);
    use(*master_, "ann", 6, 0);
    master().Traffic.Charge.EnforceLimits();
    ASSERT_FALSE(isServedThere());
    if (isReset) call(*master_, "/clients/resetTraffic/ann", {});
    else call(*master_, "/clients/bulkAdjust", {{"emails", {"ann"}}, {"addBytes", 10}});
    // Checked before any round, as somebody who has just paid shouldn't wait for the next one.
    EXPECT_TRUE(isServedThere()) << "without a synchronization";
    // The node must not end him again by figures from before the payment, nor may the rounds after
    // that bring back the old state.
    for (RunningPanel* panel : {node_, master_}) panel->Panel->Wings.Traffic.Charge.EnforceLimits();
    for (int i = 0; i < 2; ++i) sync(id_);
    EXPECT_TRUE(isServedThere());
    // After a reset nothing is left of the usage. With a larger quota, the 4 and 6 bytes stay, and
    // are 10 of 20.
    EXPECT_EQ(row("ann"), isReset ? "0/0" : "10/0");
  }
}

TEST_P(NodeSyncTest, WhatManyClientsGetReachesANodeThoughOthersAreChangedAllTheTime) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  // Returns the name, so that the loop below can add a client and note him in one go.
  const auto add = [&](const std::string& email) {
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"totalGB", 1}}}, {"inboundIds", {far}}});
    return email;
  };
  json::array emails;
  for (int i = 0; i < 40; ++i) emails.push_back(add(fmt::format("c{}", i)).c_str());
  add("ann");
  sync(id_);
  sync(id_);
  const auto extend = [&](const json::array& clients) {
    call(*master_, "/clients/bulkAdjust", {{"emails", clients}, {"addBytes", 100}});
  };
  // With each report, something new has to be sent for ann. A master that waited for a quiet
  // moment to send the changes of the other forty would find none.
  wire_->Reported = [&] { extend({"ann"}); };
  extend(emails);
  sync(id_);
  sync(id_);
  // 1 byte from the beginning and 100 more. ann is left out, as her quota depends on how often the
  // node has reported.
  EXPECT_THAT(there("SELECT count(*) FROM clients WHERE total_gb = 101 AND email <> 'ann'"),
              ElementsAre("40"));
  const std::string ofAnn = "SELECT total_gb FROM clients WHERE email = 'ann'";
  // Her last change may have been made at the last moment, but it has to be on the node all the
  // same.
  EXPECT_EQ(there(ofAnn), column(*master_, ofAnn));

  // Without further changes the panels come to rest. What was pushed before is dropped, and then a
  // round must do without sending the whole inbound again.
  wire_->Reported = {};
  wire_->Pushes();
  sync(id_);
  EXPECT_THAT(wire_->Pushes(), Not(Contains(HasSubstr("inbounds/update"))));
}

TEST_P(NodeSyncTest, WhoeverChangesAClientInTheFirstSecondsOfAnOutageIsTold) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  sync(id_);
  // Adds a client and tells whether the answer warns that the node still waits for the change. The
  // request succeeds either way, as the master keeps the change for later.
  const auto waits = [&](const char* email) {
    const json::object answer = master_->Post(
        "/clients/add", {{"client", {{"email", email}, {"enable", true}}}, {"inboundIds", {far}}});
    EXPECT_EQ(answer.at("success"), true) << answer;
    return answer.contains("nodePending");
  };
  const auto resetWaits = [&] {
    return master_->Post("/clients/resetTraffic/ann", {}).contains("nodePending");
  };
  EXPECT_FALSE(waits("ann"));
  // While the line is sound, the answers carry no warning. Otherwise the checks below would prove
  // nothing.
  EXPECT_FALSE(resetWaits());
  wire_->Now = Wire::State::CutOff;
  // The master still takes the node for online. The warning must therefore come from the failed
  // call itself, not from the status.
  EXPECT_TRUE(resetWaits()) << "though no heartbeat has failed yet";
  EXPECT_TRUE(waits("bob"));
  wire_->Now = Wire::State::Sound;
  for (int i = 0; i < 2; ++i) sync(id_);
  // Once the changes have been delivered, the warning must be gone as well.
  EXPECT_FALSE(waits("eve"));
  EXPECT_THAT(there("SELECT email FROM clients ORDER BY email"), ElementsAre("ann", "bob", "eve"));
}

TEST_P(NodeSyncTest, ARefusedInboundStaysPendingAndHoldsBackNothingElse) {
  test::NewWarnings();
  // The node uses this port for an inbound of its own, so it refuses the master's inbound on the
  // same port in every round.
  const std::int64_t port = test::FreePort();
  addInbound(*node_, "own", port);
  addInbound(*master_, "refused", port, id_);
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  addClient("ann", {web});
  for (int i = 0; i < 3; ++i) sync(id_);
  // The inbound after the refused one has arrived, and the node has kept its own.
  EXPECT_THAT(there("SELECT tag FROM inbounds ORDER BY tag"), ElementsAre("own", "web"));
  EXPECT_THAT(column(*master_, "SELECT tag FROM inbounds ORDER BY tag"),
              ElementsAre("own", "refused", "web"));
  // The node stays marked as long as something is owed to it, so that the refused inbound is tried
  // again.
  EXPECT_THAT(column(*master_, "SELECT id FROM nodes WHERE config_dirty"), ElementsAre(std::to_string(id_)));
  // Three rounds were refused, but the operator is told once.
  EXPECT_THAT(test::NewWarnings(), Contains(HasSubstr(R"(reconcile inbound "refused": remote: )")).Times(1));

  // The node's first inbound, its own. The change comes from the node while the master still has
  // something pending for it.
  call(*node_, "/clients/add", {{"client", {{"email", "new"}, {"enable", true}}}, {"inboundIds", {1}}});
  use(*node_, "ann", 7, 0);
  sync(id_);
  EXPECT_EQ(row("ann"), "7/0");
  EXPECT_EQ(row("new"), "0/0") << "what the node changes is still taken over";
}

TEST_P(NodeSyncTest, TwoPanelsThatLeadEachOtherChargeEachByteOnce) {
  // Each panel is now a node of the other. What one charges comes back to it in the report of the
  // other, and must not be charged again.
  const std::int64_t back = connect(*node_, request(*master_, master_->Port));
  const auto syncBoth = [&] {
    for (int i = 0; i < 4; ++i) {
      sync(*master_, id_);
      sync(*node_, back);
    }
  };
  const std::int64_t here = addInbound(*master_, "here", test::FreePort());
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  addClient("ann", {here, far});
  addClient("bob", {here});
  addClient("eve", {far});
  syncBoth();
  // Different amounts for each client and panel, so that any wrong sum can be traced to the part
  // that was counted twice.
  use(*master_, "ann", 1, 0);
  use(*master_, "bob", 20, 0);
  use(*node_, "ann", 300, 0);
  use(*node_, "eve", 4000, 0);
  syncBoth();
  // From here on nothing is used, so any growth would be bytes that go round between the panels.
  const std::string atRest = stateOf(*master_) + stateOf(*node_);
  syncBoth();
  EXPECT_EQ(stateOf(*master_) + stateOf(*node_), atRest);
  EXPECT_EQ(row("bob") + " " + row("eve"), "20/0 4000/0");
  // Of 300 and 1 bytes, one panel has the sum and the other its own part. Which of them it is
  // depends on the order of the rounds, so both are accepted, but not 301 on both.
  EXPECT_THAT(there("SELECT up FROM client_traffics WHERE email = 'ann'").at(0) + " " + row("ann"),
              testing::AnyOf("300 301/0", "301 1/0"))
      << "one of them counts for both";
  // Each inbound is there once on either panel, and doesn't come back from the other as a second
  // one.
  EXPECT_THAT(column(*master_, "SELECT tag FROM inbounds ORDER BY tag"), ElementsAre("far", "here"));
  EXPECT_THAT(there("SELECT tag FROM inbounds ORDER BY tag"), ElementsAre("far", "here"));
}

TEST_P(NodeSyncTest, WhatWasDeletedElsewhereStaysDeleted) {
  const RunningPanel& other = StartPanel();
  const std::int64_t idAtOther = connect(other, request(*node_, node_->Port));
  const auto syncAll = [&] {
    for (int i = 0; i < 3; ++i) {
      sync(id_);
      sync(other, idAtOther);
    }
  };
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  const std::int64_t old = addInbound(*master_, "old", test::FreePort(), id_);
  const auto clients = [&] {
    // The join leaves out clients without an inbound, whose rows may stay for a while after they
    // are deleted.
    return there("SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id ORDER BY email");
  };

  // The last clients of an inbound.
  for (const RunningPanel* panel : std::array<const RunningPanel*, 2>{&other, node_}) {
    for (const char* email : {"ann", "bob"}) addClient(email, {web});
    syncAll();
    // The two are all clients that the inbound has. Afterwards the node's list is empty, and the
    // master must take that for a decision and not fill the list again.
    for (const char* email : {"ann", "bob"}) call(*panel, fmt::format("/clients/del/{}", email), {});
    syncAll();
    EXPECT_THAT(clients(), IsEmpty());
    EXPECT_THAT(column(*master_, "SELECT client_id || '' FROM client_inbounds"), IsEmpty());
    // Removes what may be left of them at the master, as the second round adds the same names
    // anew.
    for (const char* email : {"ann", "bob"}) call(*master_, fmt::format("/clients/del/{}", email), {});
    syncAll();
  }

  // An inbound, while something else is changed here.
  addClient("eve", {old});
  syncAll();
  // The node has its own id for the inbound, so it is looked up there by its tag.
  call(*node_, "/inbounds/del/" + there("SELECT id || '' FROM inbounds WHERE tag = 'old'").at(0), {});
  // Gives the master something to send to the node. While it does so, it must not put back the
  // inbound that is absent there.
  addClient("kim", {web});
  syncAll();
  EXPECT_THAT(there("SELECT tag FROM inbounds"), ElementsAre("web"));
  EXPECT_THAT(column(*master_, "SELECT tag FROM inbounds"), ElementsAre("web"));
  EXPECT_THAT(clients(), ElementsAre("kim"));
}

TEST_P(NodeSyncTest, WhatWasPushedIsNoDecisionOfTheNodeWhenItIsTakenBackHere) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  addClient("ann", {far});
  for (int i = 0; i < 2; ++i) sync(id_);
  const auto enable = [&](bool isOn) {
    // Sends the whole form, with the subscription that addClient gave her, so that nothing changes
    // but the switch.
    call(*master_, "/clients/update/ann", {{"email", "ann"}, {"enable", isOn}, {"subId", "subann"}});
  };
  wire_->Now = Wire::State::CutOff;
  probe(id_);
  // The line is down, so the node isn't told yet; the master notes the change for later.
  enable(false);
  wire_->Now = Wire::State::Sound;
  probe(id_);
  // Only sends the changes. The master hasn't heard a report since, so it doesn't know yet that
  // the node has her switched off.
  EXPECT_EQ(reconcile(id_), "");
  EXPECT_THAT(there("SELECT email FROM clients WHERE enable"), testing::IsEmpty());
  // The next report may still say "off". That is the master's own earlier word, and must not be
  // taken for a decision of the node that overrules this one.
  enable(true);
  for (int i = 0; i < 2; ++i) sync(id_);
  EXPECT_THAT(column(*master_, "SELECT email FROM clients WHERE enable"), ElementsAre("ann"));
  EXPECT_THAT(there("SELECT email FROM clients WHERE enable"), ElementsAre("ann"));
}

TEST_P(NodeSyncTest, WhatARenamedClientHasUsedWhileItsNodeWasAwayIsCharged) {
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  const std::int64_t second = addInbound(*master_, "second", test::FreePort(), id_);
  // On two inbounds of the same node, but with one counter. If each inbound were charged, the sums
  // below would be twice as large.
  addClient("ann", {web, second});
  sync(id_);
  sync(id_);
  // Used before the outage but not reported yet. The 20 and 2 bytes below are used during it, when
  // the node still knows her by the old name.
  use(*node_, "ann", 10, 1);
  wire_->Now = Wire::State::CutOff;
  call(*master_, "/clients/update/ann", {{"email", "anna"}, {"enable", true}, {"subId", "subann"}});
  use(*node_, "ann", 20, 2);
  wire_->Now = Wire::State::Sound;
  probe(id_);
  sync(id_);
  // 10 and 20 bytes up, 1 and 2 down. The report that brings them has the old name, and they
  // belong to the new one.
  EXPECT_EQ(row("anna"), "30/3");
  EXPECT_THAT(there("SELECT email || up FROM client_traffics"), ElementsAre("anna30"));
  // Further usage counts from the 30 bytes already charged, under the new name.
  use(*node_, "anna", 5, 0);
  sync(id_);
  sync(id_);
  EXPECT_EQ(row("anna"), "35/3");
}

// What an operator does while the line is down, or just before. Afterwards both panels have the same people,
// and everybody has paid for what he has used.
TEST_P(NodeSyncTest, WhoeverIsResetPaysForAllThatHeUsesAfterItThoughTheAnswerIsLost) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  addClient("ann", {far});
  sync(id_);
  // The second time both panels are restarted in between, so that what they know of the reset has
  // to be in their databases.
  for (const bool isRestarted : {false, true}) {
    use(*node_, "ann", 500, 0);
    sync(id_);
    // The calls reach the node, but the master doesn't learn how they ended. It has to assume that
    // the reset is still to be made.
    wire_->Now = Wire::State::LosesAnswers;
    call(*master_, "/clients/resetTraffic/ann", {});
    // The reset must have arrived before he uses anything more, or it would be right to forgive
    // that.
    while (there("SELECT up FROM client_traffics") != std::vector<std::string>{"0"})
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // Used after the reset. If the master simply repeated the reset after the outage, these bytes
    // would be lost to it.
    use(*node_, "ann", 700, 1);
    if (isRestarted) {
      restart(*node_);
      restart(*master_);
    }
    wire_->Now = Wire::State::Sound;
    probe(id_);
    for (int i = 0; i < 2; ++i) sync(id_);
    // 700/1 both times. 500 more would mean that the reset was missed, and 0 that it was made
    // twice.
    EXPECT_EQ(row("ann"), "700/1") << isRestarted;
    EXPECT_THAT(column(*master_, "SELECT email FROM node_pending_resets"), IsEmpty());
  }
}

TEST_P(NodeSyncTest, WhateverIsDoneToAClientWhileTheLineIsDownHeStaysHimself) {
  using Steps = std::vector<std::string>;
  // A step is a verb and the client's name; "rename" has the old name before the new one, and
  // "sync" stands alone. "open line" and "cut line" change the line in the midst of the steps.
  struct Case {
    const char* Story;
    Steps Before;  // the line fails afterwards; the node has heard of them, but hasn't reported
    Steps Meanwhile;
    std::string After;  // who is where, with what he has used
  };
  const Case cases[] = {
      {"he gets new keys", {"add ann", "sync"}, {"renew ann"}, "ann on web: 5000"},
      {"he gets new keys and another name",
       {"add ann", "sync"},
       {"renew ann", "rename ann anna"},
       "anna on web: 5000"},
      {"he was added a moment ago, and is deleted", {"add ann"}, {"delete ann"}, ""},
      {"and somebody else gets his name", {"add ann"}, {"delete ann", "add ann"}, "ann on web: 0"},
      {"he was added a moment ago, and is taken off", {"add ann"}, {"detach ann"}, "ann: 5000"},
      {"he was added a moment ago, and is renamed", {"add ann"}, {"rename ann anna"}, "anna on web: 5000"},
      {"and somebody else gets his name, too",
       {"add ann"},
       {"rename ann anna", "add ann"},
       "ann on web: 0, anna on web: 5000"},
      {"he was renamed a moment ago, and is deleted",
       {"add ann", "sync", "rename ann anna"},
       {"delete anna"},
       ""},
      {"he was renamed a moment ago, and gets his old name again",
       {"add ann", "sync", "rename ann anna"},
       {"rename anna ann"},
       "ann on web: 5000"},
      {"he was added and renamed a moment ago, and is deleted",
       {"add ann", "rename ann anna"},
       {"delete anna"},
       ""},
      {"he was taken off a moment ago, and comes back",
       {"add ann", "sync", "detach ann"},
       {"attach ann"},
       "ann on web: 5000"},
      {"somebody gets the name of one who has another by now",
       {},
       {"add ann", "add bob", "rename ann anna", "rename bob ann"},
       "ann on web: 0, anna on web: 0"},
      {"he has the former name of another, and gets new keys and a name of his own",
       {"add ann", "rename ann bert", "add ann"},
       {"rename ann anna", "renew anna"},
       "anna on web: 5000, bert on web: 0"},
      {"he has the former name of another, and is deleted",
       {"add ann", "rename ann bert", "add ann"},
       {"delete ann"},
       "bert on web: 0"},
      {"he has the name of one who was deleted, and gets new keys and a name of his own",
       {"add ann", "delete ann", "add ann"},
       {"rename ann anna", "renew anna"},
       "anna on web: 5000"},
      {"somebody gets the name of one who was deleted, and another before the node has heard of that",
       {"add ann", "sync"},
       {"delete ann", "add ann", "open line", "rename ann anna"},
       "anna on web: 0"},
      {"he has two names behind him, and who has got one of them gets new keys and is taken off",
       {"add ann", "sync"},
       {"rename ann bob", "rename bob anna", "open line", "add bob", "cut line", "renew bob", "detach bob"},
       "anna on web: 5000, bob: 0"},
      {"two have swapped their names",
       {"add ann", "add bob", "sync"},
       {"rename ann x", "rename bob ann", "rename x bob"},
       "ann on web: 0, bob on web: 5000"},
  };
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  addInbound(*master_, "other", test::FreePort(), id_);
  for (int i = 0; i < 2; ++i) sync(id_);
  // Who has a name now, told by the subscription. A new person gets a new one even under a name
  // that was in use before, and so the panels can tell them apart.
  std::map<std::string, std::string> people;  // subscriptions by email
  int added = 0;
  const auto act = [&](const std::string& step) {
    // The last word is the client's name in all steps that concern one; for "rename" that is the
    // new name.
    const auto words = Split(step, ' ');
    const std::string& email = words.back();
    // Handled first, as it has no second word to look at. The casts make every way out of this
    // lambda return void, which it needs for its return type.
    if (words[0] == "sync") return static_cast<void>(sync(id_)), static_cast<void>(sync(id_));
    if (words[1] == "line")
      return static_cast<void>(wire_->Now = words[0] == "cut" ? Wire::State::CutOff : Wire::State::Sound);
    if (words[0] == "add") {
      people[email] = fmt::format("sub{}", ++added);
      return call(*master_, "/clients/add",
                  {{"client", {{"email", email}, {"enable", true}, {"subId", people[email]}}},
                   {"inboundIds", {web}}});
    }
    if (words[0] == "rename") {
      // The person keeps his subscription under the new name. The entry of the old name stays
      // until somebody is added or renamed to it.
      people[email] = people[words[1]];
      return call(*master_, "/clients/update/" + words[1],
                  {{"email", email}, {"enable", true}, {"subId", people[email]}});
    }
    if (words[0] == "delete") return call(*master_, "/clients/del/" + email, {});
    if (words[0] == "renew") {
      call(*master_, fmt::format("/clients/{}/renewAccess", email), {});
      // The master draws the new subscription itself. It has to be read back, or a later renaming
      // would send the old one and undo the renewal.
      people[email] = column(*master_, "SELECT sub_id FROM clients WHERE email = '" + email + "'").at(0);
      return;
    }
    // What is left are "attach" and "detach", whose names are also those of the routes.
    call(*master_, fmt::format("/clients/{}/{}", email, words[0]), {{"inboundIds", {web}}});
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.Story);
    for (const std::string& step : each.Before) act(step);
    wire_->Now = Wire::State::CutOff;
    for (const std::string& step : each.Meanwhile) act(step);
    // Whoever the node knows as "ann..." by now uses 5000 bytes, though the master may have given
    // that name to somebody else. After the swap of ann and bob, for example, the node's ann is
    // the master's bob, and so the bytes end up with "bob on web: 5000".
    const auto known = there("SELECT email FROM client_traffics WHERE email LIKE 'ann%'");
    if (!known.empty()) use(*node_, known[0], 5000, 0);
    restart(*master_);  // and whatever was only in memory is forgotten
    wire_->Now = Wire::State::Sound;
    probe(id_);
    for (int i = 0; i < 4; ++i) sync(id_);
    // Left joins, so that somebody on no inbound appears as well: "ann: 5000" instead of "ann on
    // web: 5000".
    const std::string on =
        " FROM clients LEFT JOIN client_inbounds link ON link.client_id = clients.id "
        "LEFT JOIN inbounds ON inbounds.id = link.inbound_id ";
    EXPECT_EQ(
        Join(column(*master_,
                    "SELECT clients.email || COALESCE(' on ' || tag, '') || ': ' || client_traffics.up" + on +
                        "JOIN client_traffics ON client_traffics.email = clients.email ORDER BY 1"),
             ", "),
        each.After);
    // Compares the keys as well as the names. Somebody who has kept his name but not his new keys
    // would not be let in on the node.
    const std::string served =
        "SELECT clients.email || clients.uuid || tag" + on + "WHERE tag <> '' ORDER BY 1";
    EXPECT_EQ(there(served), column(*master_, served));
    EXPECT_THAT(column(*master_, "SELECT name FROM nodes WHERE config_dirty"), IsEmpty());
    // Every case starts with nobody on the panels, as the names are used again and again.
    for (const std::string& email : column(*master_, "SELECT email FROM clients")) act("delete " + email);
    for (int i = 0; i < 2; ++i) sync(id_);
    // The node keeps for a while who has left.
    for (const char* table : {"clients", "client_traffics"})
      EXPECT_TRUE(node().Storage.Database.Execute(fmt::format("DELETE FROM {}", table)));
    // After the rows on the node are gone, the master has to forget the counters that it kept for
    // them, or they would be taken for those of the next case.
    for (int i = 0; i < 2; ++i) sync(id_);
    EXPECT_THAT(column(*master_, "SELECT email FROM node_client_traffics"), IsEmpty());
  }
}

TEST_P(NodeSyncTest, AClientWhoIsRenamedOnTheNodeStaysHimself) {
  const std::int64_t here = addInbound(*master_, "here", test::FreePort());
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  addClient("ann", {web});
  addClient("bob", {here, web});
  addClient("cid", {here, web});
  for (int i = 0; i < 3; ++i) sync(id_);
  const auto update = [&](const RunningPanel& panel, const std::string& email, const std::string& next,
                          std::int64_t quota) {
    // The subscription stays that of the old name. So it is the same person with another name, and
    // a quota that is changed in the same form.
    call(panel, "/clients/update/" + email,
         {{"email", next}, {"enable", true}, {"subId", "sub" + email}, {"totalGB", quota}});
  };
  for (const char* email : {"ann", "bob", "cid"}) {
    update(*master_, email, email, 1000);
    // Each has used 600 of 1000 bytes before the renaming. These bytes have to go along with the
    // new names.
    use(*node_, email, 600, 0);
  }
  for (int i = 0; i < 3; ++i) sync(id_);
  // Some at rest, and one while something else is changed here.
  update(*node_, "ann", "anna", 2000);
  // He is also on an inbound of the master's own, so the new name has to reach that one as well.
  update(*node_, "cid", "cindy", 2000);
  sync(id_);
  wire_->Now = Wire::State::CutOff;
  // Renamed while the master can't hear of it. The new client that is added here makes the master
  // send something to the node that still lists "bob".
  update(*node_, "bob", "bobby", 3000);
  addClient("new", {web});
  // 600 bytes under the old name and 300 under the new one are 900 for one person.
  use(*node_, "bobby", 300, 0);
  wire_->Now = Wire::State::Sound;
  probe(id_);
  for (int i = 0; i < 3; ++i) sync(id_);

  // Leaves out "new", who has used nothing.
  const std::string clients =
      "SELECT email || ' ' || up || '/' || total FROM client_traffics WHERE up > 0 ORDER BY email";
  for (const RunningPanel* panel : {master_, node_})
    EXPECT_THAT(column(*panel, clients), ElementsAre("anna 600/2000", "bobby 900/3000", "cindy 600/2000"));
  EXPECT_THAT(column(*master_, "SELECT email FROM clients ORDER BY email"),
              ElementsAre("anna", "bobby", "cindy", "new"));
  // The node knows nothing of this inbound. Its list has to be changed by the master when it
  // learns of the new name.
  EXPECT_THAT(column(*master_, "SELECT settings FROM inbounds WHERE tag = 'here'"),
              ElementsAre(HasSubstr("bobby")));
}

TEST_P(NodeSyncTest, WhoeverGetsNewCredentialsOnTheNodeIsLetInWithThemHereToo) {
  auto variables = FreshVariables();
  // This test needs a panel whose core notes what it is told. It has to be in the folder before
  // the panel starts, and its path has to be read before the variables are moved.
  test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  const RunningPanel& home = StartPanel(std::move(variables));
  // Calls from the start of the core would otherwise be mixed with those that are checked.
  core.WaitFor("started");
  const std::int64_t far = connect(home, request());
  // One inbound is served by this panel's own core, the other by the node.
  const json::array inbounds{addInbound(home, "here", test::FreePort()),
                             addInbound(home, "web", test::FreePort(), far)};
  json::object ann{{"email", "ann"}, {"enable", true}};
  call(home, "/clients/add", {{"client", ann}, {"inboundIds", inbounds}});
  for (int i = 0; i < 2; ++i) sync(home, far);
  // Drops the calls by which ann was let in with her first keys.
  core.Calls();

  // The new key is set on the node alone; the master has to take it over from there.
  ann["id"] = "5e0b5f2c-7d0f-4a53-8d0a-1c9b3b1f6f10";
  call(*node_, "/clients/update/ann", ann);
  for (int i = 0; i < 2; ++i) sync(home, far);
  for (const std::string& settings : column(home, "SELECT settings FROM inbounds"))
    EXPECT_THAT(settings, HasSubstr("5e0b5f2c"));
  // Has the changes brought to the core now, so that the list of calls is complete.
  home.Panel->Wings.Core.Xray.PayDebts(core::XrayService::Pay::All);
  // With the same name, the old entry has to go before the new key can be added. Nothing is said
  // of "web", as that inbound runs on the node.
  EXPECT_THAT(core.Calls(), ElementsAre("RemoveUser here ann", HasSubstr("5e0b5f2c")));
}

TEST_P(NodeSyncTest, WhatIsChangedHereBeforeANewClientIsReportedCounts) {
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  for (int i = 0; i < 2; ++i) sync(id_);
  // No round follows this, so the master has sent her to the node but has not seen her in a
  // report.
  addClient("ann", {web});
  // On the way there, the change is lost, and the node's clock is ahead.
  const auto entries = [&] { return there("SELECT settings FROM inbounds").at(0); };
  const std::regex time("(\"updated_at\": *)[0-9]+");
  // "$01" is the first group. With a single digit, the 4 after it would be read as part of the
  // number of the group.
  const std::string late = std::regex_replace(entries(), time, "$014102444800000");
  // Makes the node's entry of ann look later than anything that the master decides, which is why
  // the times alone can't settle who is right.
  ASSERT_TRUE(node().Storage.Database.Execute("UPDATE inbounds SET settings = ?", late));
  wire_->Now = Wire::State::CutOff;
  call(*master_, "/clients/update/ann",
       {{"email", "anna"}, {"enable", true}, {"subId", "subann"}, {"totalGB", 700}});
  wire_->Now = Wire::State::Sound;
  for (int i = 0; i < 3; ++i) sync(id_);
  // The master has the last word until the node has reported her for the first time, whatever the
  // node's clock says.
  for (const RunningPanel* panel : {master_, node_})
    EXPECT_THAT(column(*panel, "SELECT email || total_gb FROM clients"), ElementsAre("anna700"));
}

TEST_P(NodeSyncTest, WhatBothOperatorsChangeOfAClientInTheSameSecondsCounts) {
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  for (int i = 0; i < 2; ++i) sync(id_);
  addClient("ann", {web});
  for (int i = 0; i < 2; ++i) sync(id_);
  // Sends a form with one value besides those that stay the same. What is left out isn't meant to
  // be changed.
  const auto change = [](const RunningPanel& panel, const char* key, int value) {
    call(panel, "/clients/update/ann",
         {{"email", "ann"}, {"enable", true}, {"subId", "subann"}, {key, value}});
  };
  change(*node_, "limitIp", 3);
  // Made right after the change on the node, and without a round in between. So neither panel
  // knows of the other's change when it makes its own.
  change(*master_, "totalGB", 700);
  for (int i = 0; i < 3; ++i) sync(id_);
  // Both values survive. If the later form replaced the whole client, it would be either "0 700"
  // or "3 0".
  for (const RunningPanel* panel : {master_, node_})
    EXPECT_THAT(column(*panel, "SELECT limit_ip || ' ' || total_gb FROM clients"), ElementsAre("3 700"));
}

TEST_P(NodeSyncTest, OfEachValueTheLaterOneCountsWhateverElseIsChangedOfTheClient) {
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  const std::int64_t other = addInbound(*master_, "other", test::FreePort(), id_);
  addClient("ann", {web});
  for (int i = 0; i < 2; ++i) sync(id_);
  const auto change = [](const RunningPanel& panel, const std::string& email, const json::object& values) {
    // Starts from the client as this panel has him, as a page would do. So the form also brings
    // back values that are out of date, and only those that differ from the stored ones are
    // decisions.
    json::object form = panel.Get("/clients/get/" + email).at("obj").at("client").as_object();
    for (const auto& [key, value] : values) form[key] = value;
    call(panel, "/clients/update/" + email, form);
  };
  const auto expect = [&](const char* client) {
    // Waits for both panels to agree, and then asks for the same client on both.
    for (int i = 0; i < 3; ++i) sync(id_);
    for (const RunningPanel* panel : {master_, node_})
      EXPECT_THAT(column(*panel, "SELECT email || ' ' || limit_ip FROM clients"), ElementsAre(client));
  };
  wire_->Now = Wire::State::CutOff;
  change(*node_, "ann", {{"email", "anna"}});
  change(*master_, "ann", {{"email", "annie"}});
  // Later than the name that the master has given him. Each value has a time of its own, so the
  // node wins for the limit and the master for the name: "annie 3".
  change(*node_, "anna", {{"limitIp", 3}});
  wire_->Now = Wire::State::Sound;
  expect("annie 3");

  change(*node_, "annie", {{"limitIp", 5}});
  // The master sends the client to another inbound while it still has a limit of 3 for him. That 3
  // is no new decision and must not replace the 5.
  call(*master_, "/clients/annie/attach", {{"inboundIds", {other}}});
  expect("annie 5");
}

TEST_P(NodeSyncTest, EachPanelBindsClientsToItsOwnHosts) {
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  // What the two panels have after some rounds. They are expected to differ here, as the numbers
  // of host rules mean something on their own panel only.
  const auto expect = [&](const char* here, const char* atNode) {
    for (int i = 0; i < 3; ++i) sync(id_);
    EXPECT_THAT(column(*master_, "SELECT client_host_rule_ids FROM clients"), ElementsAre(here));
    EXPECT_THAT(there("SELECT client_host_rule_ids FROM clients"), ElementsAre(atNode));
  };
  const json::object ann{{"email", "ann"}, {"enable", true}, {"subId", "sub"}, {"clientHostRuleIds", {7}}};
  call(*master_, "/clients/add", {{"client", ann}, {"inboundIds", {web}}});
  // The master keeps its rule, and the node gets the client without one.
  expect("[7]", "null");
  call(*node_, "/clients/update/ann",
       {{"email", "ann"}, {"enable", true}, {"subId", "sub"}, {"clientHostRuleIds", {5}}});
  // Changes something else, without a word about the rules. It makes the master send the client
  // again, which must leave the node's own rule alone.
  call(*master_, "/clients/update/ann",
       {{"email", "ann"}, {"enable", true}, {"subId", "sub"}, {"limitIp", 2}});
  expect("[7]", "[5]");
}

TEST_P(NodeSyncTest, AValueThatIsSetBackWhileTheLineIsDownStaysSo) {
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  for (int i = 0; i < 2; ++i) sync(id_);
  addClient("ann", {web});
  const auto setLimit = [&](int limit) {
    call(*master_, "/clients/update/ann",
         {{"email", "ann"}, {"enable", true}, {"subId", "subann"}, {"limitIp", limit}});
  };
  setLimit(2);
  // From now on the master knows from the node's report that the limit there is 2.
  for (int i = 0; i < 2; ++i) sync(id_);
  setLimit(3);
  wire_->Now = Wire::State::CutOff;
  // The 3 has arrived, but the master has not heard that from a report. For it, 2 is still the
  // last value reported.
  EXPECT_THAT(there("SELECT 'up to ' || limit_ip FROM clients"), ElementsAre("up to 3"));
  // Equal to the last value reported, and yet a change for the node, which has 3 by now. To
  // compare with the report alone would leave the node at 3.
  setLimit(2);
  wire_->Now = Wire::State::Sound;
  for (int i = 0; i < 3; ++i) sync(id_);
  for (const RunningPanel* panel : {master_, node_})
    EXPECT_THAT(column(*panel, "SELECT 'up to ' || limit_ip FROM clients"), ElementsAre("up to 2"));
}

TEST_P(NodeSyncTest, AnInboundThatIsSetBackBeforeItsNodeIsHeardAgainStaysSo) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  for (int i = 0; i < 2; ++i) sync(id_);
  // Changes an inbound in the three ways that there are routes for: the switch, the place in the
  // subscription, and the whole form. The form is read first, so that it doesn't undo the other
  // two.
  const auto edit = [&](bool isOn, int index, const char* remark, const char* seed) {
    call(*master_, fmt::format("/inbounds/setEnable/{}", far), {{"enable", isOn}});
    call(*master_, fmt::format("/inbounds/{}/subSortIndex", far), {{"subSortIndex", index}});
    json::object inbound = master_->Get(fmt::format("/inbounds/get/{}", far)).at("obj").as_object();
    inbound["remark"] = remark;
    inbound["settings"] = {{"decryption", "none"}, {"seed", seed}};
    call(*master_, fmt::format("/inbounds/update/{}", far), inbound);
  };
  const auto stored = [](const RunningPanel& panel) {
    return column(panel, "SELECT enable || ' ' || sub_sort_index || ' ' || remark || settings FROM inbounds");
  };
  edit(true, 1, "first", "a");
  for (int i = 0; i < 2; ++i) sync(id_);
  const auto before = stored(*master_);
  EXPECT_EQ(stored(*node_), before);
  // Within this block the master sends its changes but hears no report. So it doesn't see in
  // between what the node has.
  undisturbed(id_, [&] {
    edit(false, 2, "second", "b");
    EXPECT_EQ(reconcile(id_), "");
    // Shows that the first edit has reached the node. Otherwise it would have nothing to take
    // back.
    EXPECT_NE(stored(*node_), before);
    // The same values that were last reported. The master has to send them nevertheless, as the
    // node has got others since.
    edit(true, 1, "first", "a");
  });
  for (int i = 0; i < 2; ++i) sync(id_);
  for (const RunningPanel* panel : {master_, node_}) EXPECT_EQ(stored(*panel), before);
}

TEST_P(NodeSyncTest, ACallThatWasGivenUpChangesNothingWhenItArrivesAfterAll) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  for (int i = 0; i < 2; ++i) sync(id_);
  // What the node stands at before the changes below. A call that was sent at that time would have
  // carried this mark.
  const std::string mark = there("SELECT marks FROM node_sync_marks").at(0);
  // Plays the call that was held up on its way: it switches the inbound off, with the old mark in
  // its header.
  const auto switchThere = [&] {
    const std::string path = there("SELECT 'POST /panel/api/inbounds/setEnable/' || id FROM inbounds").at(0);
    return test::Ask(node_->Port, path,
                     fmt::format("{}Content-Type: application/json\r\n{}: {}\r\n", node_->Authorization,
                                 runtime::MarkHeader, mark),
                     R"({"enable":false})")
        .Status;
  };
  wire_->Now = Wire::State::CutOff;
  // Off and on again while the line is down. The first of the two is the call that was given up,
  // and the second is what counts.
  for (const bool isOn : {false, true})
    call(*master_, fmt::format("/inbounds/setEnable/{}", far), {{"enable", isOn}});
  wire_->Now = Wire::State::Sound;
  // Moves the node on to a new mark, so that the old one no longer fits.
  sync(id_);
  // 409 says that the node has recognized the call as outdated and refused it.
  EXPECT_EQ(switchThere(), 409);
  sync(id_);
  EXPECT_THAT(column(*master_, "SELECT tag FROM inbounds WHERE enable"), ElementsAre("far"));
}

// The first switch reaches the node just after it has reported, and the second is made before that is heard.
TEST_P(NodeSyncTest, AnInboundThatIsSwitchedBackWhileAReportIsOnItsWayStaysSo) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  for (int i = 0; i < 2; ++i) sync(id_);
  const auto switchHere = [&](bool isOn) {
    call(*master_, fmt::format("/inbounds/setEnable/{}", far), {{"enable", isOn}});
  };
  std::atomic<bool> isFirst = true;
  // Runs when the node has made its report and before the master has read it. The "off" still
  // reaches the node, the "on" no longer does. So the report says "on", the node is off, and the
  // master wants "on".
  wire_->Reported = [&] {
    if (!isFirst.exchange(false)) return;
    switchHere(false);
    wire_->Now = Wire::State::CutOff;
    switchHere(true);
    // The line is sound again before the report arrives, so the master doesn't learn from a
    // failure that something is wrong.
    wire_->Now = Wire::State::Sound;
  };
  for (int i = 0; i < 4; ++i) sync(id_);
  // Since the report agrees with what the master wants, it could believe that nothing is left to
  // do, and leave the node switched off.
  for (const RunningPanel* panel : {master_, node_})
    EXPECT_THAT(column(*panel, "SELECT tag FROM inbounds WHERE enable"), ElementsAre("far"));
}

TEST_P(NodeSyncTest, WhatClientsUseBeforeTheirFirstReportIsCharged) {
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  const std::int64_t own = addInbound(*node_, "own", test::FreePort());
  sync(id_);
  // The client uses 100/1 before the node has reported him even once, and the master loses what it
  // only remembers. The first report then has figures with nothing to compare them to, and they
  // have to be charged in full.
  const auto useEarly = [&](const std::string& email) {
    addClient(email, {web});
    use(*node_, email, 100, 1);
    restart(*master_);
    sync(id_);
    EXPECT_EQ(row(email), "100/1");
    use(*node_, email, 10, 0);
    sync(id_);
    EXPECT_EQ(row(email), "110/1");
  };
  // The second client comes when the node is known already and others have been reported, which is
  // another case than the first.
  for (const char* email : {"ann", "bob"}) useEarly(email);

  // The same where this panel leads only some of the node's inbounds.
  auto partly = request(*node_, wire_->Port());
  partly.InboundSyncMode = "selected";
  partly.InboundTags = {"web"};
  // From now on the master leads only "web". The node's other inbound was taken over by the first
  // round, so it is deleted at the master, and lives on at the node.
  ASSERT_TRUE(master().Nodes.Setup.Update(Context(), id_, partly));
  call(*master_, "/inbounds/del/" + column(*master_, "SELECT id FROM inbounds WHERE tag <> 'web'").at(0), {});
  for (const char* email : {"eve", "kim"}) {
    // Somebody whom the master doesn't lead, added shortly before. His first figures must not be
    // mixed up with those of the client who follows.
    call(*node_, "/clients/add",
         {{"client", {{"email", fmt::format("own-{}", email)}, {"enable", true}}}, {"inboundIds", {own}}});
    useEarly(email);
  }
  // Who is also on an inbound of the node's own has a usage there already.
  call(*node_, "/clients/add",
       {{"client", {{"email", "both"}, {"enable", true}, {"subId", "subboth"}}}, {"inboundIds", {own}}});
  use(*node_, "both", 5000, 0);
  addClient("both", {web});
  sync(id_);
  // The 5000 bytes are from the node's own inbound, before the master had anything to do with him,
  // and are not charged here.
  EXPECT_EQ(row("both"), "0/0");
}

TEST_P(NodeSyncTest, WhoeverComesBackToANodePaysOnceAndGetsAllThatHeHasPaidFor) {
  // What happens between his leaving and his return: nothing, the inbound is created anew, or the
  // whole node is removed and added again.
  enum class Replaced { Nothing, Inbound, Node };
  const auto removeNode = [&] { EXPECT_TRUE(master().Nodes.Registry.Delete(id_)); };
  // Removes the node that SetUp has connected, as each play below connects it in its own way.
  removeNode();
  int count = 0;
  // One client leaves the node after 90 of his 100 bytes and comes back. Each play has a new name,
  // so that nothing left over from an earlier one can count.
  const auto play = [&](const nodes::NodeMutationRequest& node, Replaced replaced, bool isReset) {
    const std::string email = fmt::format("client{}", ++count);
    const auto syncTwice = [&] {
      for (int i = 0; i < 2; ++i) sync(id_);
    };
    const auto useThere = [&](std::int64_t bytes) {
      use(*node_, email, bytes, 0);
      syncTwice();
    };
    id_ = connect(node);
    std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"subId", "sub" + email}, {"totalGB", 100}}},
          {"inboundIds", {far}}});
    syncTwice();
    useThere(90);

    call(*master_, fmt::format("/clients/{}/detach", email), {{"inboundIds", {far}}});
    // Takes the inbound that is current when it is called, so it also removes the new one at the
    // end.
    const auto removeInbound = [&] {
      call(*master_, fmt::format("/inbounds/del/{}", far), {});
      syncTwice();
    };
    if (replaced != Replaced::Nothing) removeInbound();
    if (replaced == Replaced::Node) removeNode();
    // The master may have no such node at this moment, so the reset can't be sent there. The node
    // may still have the 90 bytes in its own counter when he returns.
    if (isReset) call(*master_, "/clients/resetTraffic/" + email, {});
    if (replaced == Replaced::Node) id_ = connect(node);
    if (replaced != Replaced::Nothing) far = addInbound(*master_, "far", test::FreePort(), id_);
    call(*master_, fmt::format("/clients/{}/attach", email), {{"inboundIds", {far}}});
    syncTwice();
    useThere(5);
    // Without a reset, 90 and 5 bytes, charged once each. With it, the 5 alone.
    EXPECT_EQ(row(email), isReset ? "5/0" : "95/0");
    // After a reset he has 100 bytes again. With 95 of them used, he must still be served, which
    // would fail if the node also counted the 90 from before.
    if (isReset) useThere(90);
    EXPECT_EQ(row(email), "95/0");
    EXPECT_THAT(there("SELECT email FROM client_traffics WHERE NOT enable"), IsEmpty());
    // Leaves the node free of the master for the next play.
    removeInbound();
    removeNode();
  };
  auto node = request(*node_, wire_->Port());
  for (const char* mode : {"all", "selected"}) {
    node.InboundSyncMode = mode;
    node.InboundTags = {"far"};
    for (const Replaced replaced : {Replaced::Nothing, Replaced::Inbound, Replaced::Node})
      for (const bool isReset : {false, true}) {
        SCOPED_TRACE(fmt::format("led inbounds: {}, replaced: {}, reset: {}", mode, int(replaced), isReset));
        play(node, replaced, isReset);
      }
    // Added after the first mode, so that in the second one, where only "far" is led, the node
    // also has an inbound of its own.
    addInbound(*node_, "own", test::FreePort());
  }
}

TEST_P(NodeSyncTest, ANodeThatIsAddedAnewEndsNobodyByWhatNobodyPaysFor) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  call(*master_, "/clients/add",
       {{"client", {{"email", "ann"}, {"enable", true}, {"totalGB", 100}}}, {"inboundIds", {far}}});
  for (int i = 0; i < 2; ++i) sync(id_);
  // No round is meant to come between these steps. The 90 bytes are used, and then the inbound and
  // the node are gone before anybody has reported them.
  undisturbed(id_, [&] {
    use(*node_, "ann", 90, 0);
    call(*master_, fmt::format("/inbounds/del/{}", far), {});
    EXPECT_TRUE(master().Nodes.Registry.Delete(id_));
  });
  // The node still has its inbound and ann with the 90 bytes, and the master gets both from there.
  id_ = connect(request(*node_, wire_->Port()));
  for (int i = 0; i < 3; ++i) sync(id_);
  // 50 bytes are within the quota of 100, but together with the 90 that nobody was charged for
  // they are 140. The node must not end her for that.
  use(*node_, "ann", 50, 0);
  for (int i = 0; i < 2; ++i) sync(id_);
  EXPECT_EQ(row("ann"), "50/0");
  EXPECT_THAT(there("SELECT email FROM client_traffics WHERE enable"), ElementsAre("ann"));
}

TEST_P(NodeSyncTest, WhoIsDeletedWithoutHisTrafficGoesOnWithItWhenHeIsAddedAgain) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  json::array many;  // too many to be deleted one by one on the node
  // One more than the largest number that is sent singly, so this case takes the other way.
  for (std::size_t i = 0; i <= runtime::MostPushes; ++i) many.emplace_back(fmt::format("many-{}", i));
  const struct {
    json::array Clients;
    Wire::State Line;
  } cases[] = {{{"one"}, Wire::State::Sound}, {many, Wire::State::Sound}, {{"away"}, Wire::State::CutOff}};
  for (const auto& [clients, line] : cases) {
    // One client is watched. The others are there for their number.
    const std::string email(clients.front().as_string());
    for (const json::value& client : clients) addClient(std::string(client.as_string()), {far});
    sync(id_);
    use(*node_, email, 100, 0);
    sync(id_);
    wire_->Now = line;
    // His counter stays at the master when he himself is deleted. In the last case the node hears
    // of it only after the outage.
    call(*master_, "/clients/bulkDel", {{"emails", clients}, {"keepTraffic", true}});
    wire_->Now = Wire::State::Sound;
    probe(id_);
    for (int i = 0; i < 2; ++i) sync(id_);
    // Nobody may be left on an inbound of the node, though a row without one may remain.
    EXPECT_THAT(there("SELECT email FROM client_inbounds JOIN clients ON clients.id = client_id"), IsEmpty());
    EXPECT_EQ(row(email), "100/0");

    addClient(email, {far});
    sync(id_);
    use(*node_, email, 5, 0);
    for (int i = 0; i < 2; ++i) sync(id_);
    // The 100 bytes kept and 5 new ones. 5 would mean that the old usage was lost, 205 that it was
    // charged again on his return.
    EXPECT_EQ(row(email), "105/0");
    // This time without keepTraffic.
    call(*master_, "/clients/del/" + email, {});
  }
}

TEST_P(NodeSyncTest, WhoIsExportedHereAndImportedOnTheNodeHasUsedNoMoreThanBefore) {
  const std::int64_t here = addInbound(*master_, "here", test::FreePort());
  const std::int64_t own = addInbound(*node_, "own", test::FreePort());
  sync(id_);
  addClient("ann", {here});
  use(*master_, "ann", 9, 0);
  const auto clients = master().Changes.ClientTransfer.ExportAll().value();
  // The 9 bytes go to the node together with him. When the node reports them, they are the same
  // bytes that the master has charged already, so 18 would be wrong.
  EXPECT_EQ(node().Changes.ClientTransfer.ImportClients(clients, {own})->Created, 1);
  for (int i = 0; i < 2; ++i) sync(id_);
  EXPECT_EQ(row("ann"), "9/0");
  // From here on he uses something new on the node, and both panels must come to 10.
  use(*node_, "ann", 1, 0);
  sync(id_);
  EXPECT_EQ(row("ann"), "10/0");
  EXPECT_THAT(there("SELECT up FROM client_traffics"), ElementsAre("10"));
}

TEST_P(NodeSyncTest, AnInboundThatIsLeftToItsNodeIsChargedUntilItIsDeletedHereAndServesOnThere) {
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id_);
  addClient("ann", {web});
  sync(id_);
  auto partly = request(*node_, wire_->Port());
  // No tags are named, so the master leads none of the inbounds any more, while "web" is still in
  // its database.
  partly.InboundSyncMode = "selected";
  // The same settings are stored twice. To store them again must not stop the charging, nor start
  // it from the beginning.
  for (const int total : {100, 200}) {
    ASSERT_TRUE(master().Nodes.Setup.Update(Context(), id_, partly));
    use(*node_, "ann", 100, 0);
    sync(id_);
    EXPECT_EQ(row("ann"), fmt::format("{}/0", total));
  }
  // Also after a last edit.
  json::object inbound = master_->Get(fmt::format("/inbounds/get/{}", web)).at("obj").as_object();
  // The edit leaves something that might still have to be sent for the inbound. When it is deleted
  // here, neither the edit nor the deletion may harm the one on the node.
  inbound["remark"] = "farewell";
  call(*master_, fmt::format("/inbounds/update/{}", web), inbound);
  call(*master_, fmt::format("/inbounds/del/{}", web), {});
  for (int i = 0; i < 3; ++i) sync(id_);
  EXPECT_THAT(there("SELECT tag FROM inbounds"), ElementsAre("web"));
  EXPECT_THAT(column(*master_, "SELECT tag FROM inbounds"), IsEmpty());

  // When it is selected again, it comes back with its clients.
  partly.InboundTags = {"web"};
  // The node has kept the inbound and its clients, and the master takes them over from there.
  ASSERT_TRUE(master().Nodes.Setup.Update(Context(), id_, partly));
  for (int i = 0; i < 3; ++i) sync(id_);
  EXPECT_THAT(there("SELECT tag FROM inbounds"), ElementsAre("web"));
  EXPECT_THAT(column(*master_, "SELECT tag FROM inbounds"), ElementsAre("web"));
  // Her usage was charged before, and her return doesn't charge it again.
  EXPECT_EQ(row("ann"), "200/0");
}

TEST_P(NodeSyncTest, APanelIsOneNodeOnly) {
  // By a heartbeat the master learns which panel answers at that address, and can recognize it
  // under another one.
  master().Nodes.HeartbeatJob.Run(Context());
  const auto twice = request(*node_, node_->Port);  // past the wire
  EXPECT_EQ(master().Nodes.Setup.Add(Context(), twice).error().Text,
            fmt::format("this panel is node \"{}\" already", request(*node_, wire_->Port()).Name));
  // The panel has to be recognized after a restart as well, by what it has stored.
  restart(*node_);
  EXPECT_FALSE(master().Nodes.Setup.Add(Context(), twice)) << "it has just been restarted";
  const RunningPanel& other = StartPanel();
  const std::int64_t second = master().Nodes.Setup.Add(Context(), request(other, other.Port))->Id;
  auto again = request(other, other.Port);
  again.Name = "again";
  // Another name for a panel that was added just before, without a heartbeat in between.
  EXPECT_FALSE(master().Nodes.Setup.Add(Context(), again)) << "at once";
  // To change the address of one node to that of another would make two nodes of one panel, just
  // like adding it twice.
  EXPECT_FALSE(master().Nodes.Setup.Update(Context(), second, twice)) << "a wrong address";
  // As an earlier version has stored it.
  const std::int64_t third = connect(twice);
  // The older of the two stays online, and the newer one is kept offline, so that the inbounds of
  // the panel aren't taken over twice.
  for (int i = 0; i < 2; ++i) master().Nodes.HeartbeatJob.Run(Context());
  EXPECT_THAT(column(*master_, "SELECT id || status FROM nodes ORDER BY id"),
              ElementsAre(fmt::format("{}online", id_), fmt::format("{}online", second),
                          fmt::format("{}offline", third)));
  // Now the first way to the panel is cut, while the third node has a direct one. It must stay
  // offline even so.
  wire_->Now = Wire::State::CutOff;
  for (int i = 0; i < 2; ++i) master().Nodes.HeartbeatJob.Run(Context());
  EXPECT_THAT(column(*master_, "SELECT id FROM nodes WHERE status = 'online'"),
              ElementsAre(std::to_string(second)))
      << "or a short failure would bring all its inbounds a second time";
}

TEST_P(NodeSyncTest, AListOfClientsThatTheNodeHasLostComesBack) {
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), id_);
  sync(id_);
  addClient("ann", {far});
  for (int i = 0; i < 2; ++i) sync(id_);
  // Written past the panel. The directory of clients still has ann, while the list from which the
  // inbound is served is empty. This is not how a panel deletes a client.
  ASSERT_TRUE(node().Storage.Database.Execute(
      R"(UPDATE inbounds SET settings = '{"clients": [], "decryption": "none"}')"));
  for (int i = 0; i < 3; ++i) sync(id_);
  EXPECT_THAT(there("SELECT settings FROM inbounds"), ElementsAre(HasSubstr("ann")));
  // The repair has to come to an end: a node that stays marked would be repaired again in every
  // round.
  EXPECT_THAT(column(*master_, "SELECT name FROM nodes WHERE config_dirty"), IsEmpty());
}

TEST_P(NodeSyncTest, ANodeThatRestoresABackupGetsBackWhatWasCreatedSince) {
  // Runs on the same engine as the master, as the backup is taken from it and given back to it.
  const RunningPanel& far = StartPanel(On(GetParam()));
  const std::int64_t id = connect(request(far, far.Port));
  // With a probe in each round, as the panel may be away for a moment while it restores.
  const auto settle = [&] {
    for (int i = 0; i < 4; ++i) {
      probe(id);
      sync(id);
    }
  };
  const std::int64_t web = addInbound(*master_, "web", test::FreePort(), id);
  for (const char* email : {"ann", "old"}) addClient(email, {web});
  settle();
  // The backup has "web" with ann and old. What comes after it is a new inbound, a new client on
  // both inbounds, and the deletion of old.
  const std::string backup = test::Ask(far.Port, "GET /panel/api/server/getDb", far.Authorization).Body;
  const std::int64_t late = addInbound(*master_, "late", test::FreePort(), id);
  addClient("today", {web, late});
  call(*master_, "/clients/del/old", {});
  settle();

  // The form is put together by hand: the database as one part, and the setting as another, each
  // after the boundary "mark".
  const std::string part = "--mark\r\nContent-Disposition: form-data; name=";
  const test::Answer restored =
      test::Ask(far.Port, "POST /panel/api/server/importDB",
                far.Authorization + "Content-Type: multipart/form-data; boundary=mark\r\n",
                part + "db\r\n\r\n" + backup + "\r\n" + part + "keepHostSettings\r\n\r\ntrue\r\n--mark--");
  ASSERT_THAT(restored.Body, HasSubstr("\"success\":true"));
  settle();
  for (const RunningPanel* panel : std::array<const RunningPanel*, 2>{master_, &far}) {
    // The master's state wins over the older one from the backup: what was created since is back,
    // and old, who was still in it, is not.
    EXPECT_THAT(column(*panel, "SELECT tag FROM inbounds ORDER BY tag"), ElementsAre("late", "web"));
    EXPECT_THAT(column(*panel,
                       "SELECT DISTINCT email FROM clients JOIN client_inbounds ON client_id = "
                       "clients.id ORDER BY email"),
                ElementsAre("ann", "today"));
  }
  EXPECT_THAT(column(*master_, "SELECT name FROM nodes WHERE config_dirty"), IsEmpty());
}

// Draws changes, traffic and faults, lets the panels come to rest, and compares them. To try many seeds, or
// some of them:
//   NODE_SYNC_SEEDS=300 build/debug/app_tests --gtest_filter='*Whatever*'
//   NODE_SYNC_SEEDS=17-19 ...
class NodeFaultsTest : public test::NodePanelsTest {
 protected:
  // A node of the two main panels. The master reaches it through the wire, which can fail. Each
  // main panel has its own id for it.
  struct Member {
    RunningPanel* Panel = nullptr;
    std::unique_ptr<test::Wire> Wire;
    std::int64_t Id = 0;
    std::int64_t IdAtOther = 0;
  };

  void SetUp() override {
    NodePanelsTest::SetUp();
    if (IsSkipped()) return;
    local_ = addInbound(*master_, "local", test::FreePort());
    for (RunningPanel* panel : {node_, &StartPanel()}) {
      auto wire = std::make_unique<Wire>(panel->Port);
      const std::int64_t id = connect(request(*panel, wire->Port()));
      nodes_.push_back({panel, std::move(wire), id});
    }
    other_ = &StartPanel();
    // The other main panel goes straight to the nodes, without a wire. So it can change them while
    // the master's line is down.
    for (Member& node : nodes_) node.IdAtOther = connect(*other_, request(*node.Panel, node.Panel->Port));
    // All panels have to agree before the first step, or a difference couldn't be put down to what
    // was drawn.
    rest();
  }

  // All choices come from this one generator, so that a seed draws the same numbers again. The
  // count must not be zero.
  std::size_t draw(std::size_t count) { return random_() % count; }
  template <class List>
  const auto& any(const List& list) {
    // The list must not be empty. What is returned refers into it, so the list has to live as long
    // as the result is used.
    return *std::next(list.begin(), draw(list.size()));
  }
  std::vector<std::int64_t> farInbounds() {
    return master()
        .Storage.Database.Query<std::int64_t>("SELECT id FROM inbounds WHERE node_id IS NOT NULL")
        .value();
  }

  void addClient() {
    json::array inbounds;
    if (draw(3) == 0) inbounds.push_back(local_);
    // Each far inbound is taken with a chance of one half, the local one with a third. If none is
    // drawn, nobody is added.
    for (const std::int64_t id : farInbounds())
      if (draw(2)) inbounds.push_back(id);
    if (inbounds.empty()) return;
    const std::string email = fmt::format("c{}", ++named_);
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"subId", email}}}, {"inboundIds", inbounds}});
    // From here on the test keeps its own account of what he uses, to compare it with that of the
    // master.
    used_[email] = 0;
  }

  // Of the report, the line takes more than a second for each thousand.
  void addLargeInboundBehindSlowLine() {
    json::array clients;
    for (int i = 0; i < 1000; ++i) {
      const std::string email = fmt::format("c{}", ++named_);
      clients.push_back(
          json::object{{"email", email}, {"id", NewUuid()}, {"subId", email}, {"enable", true}});
      used_[email] = 0;
    }
    const Member& node = nodes_.front();
    call(*master_, "/inbounds/add",
         {{"enable", true},
          {"port", test::FreePort()},
          {"protocol", "vless"},
          {"tag", "large"},
          {"nodeId", node.Id},
          {"settings", {{"clients", clients}, {"decryption", "none"}}}});
    // From now on this line is slow for all steps to come, so that changes meet a report that is
    // still on its way.
    node.Wire->BytesPerSecond = 500'000;
  }

  void deleteInbound() {
    const auto inbounds = farInbounds();
    if (inbounds.empty()) return;
    const std::int64_t id = any(inbounds);
    // Each node keeps one: to its other master, a node without any inbound has lost them, and gets them back.
    const std::string onNode = fmt::format(
        "SELECT tag FROM inbounds WHERE node_id = (SELECT node_id FROM inbounds WHERE id = {}) AND id IN "
        "(SELECT inbound_id FROM node_seen_inbounds WHERE id_there > 0)",
        id);
    // Fewer than two inbounds that this node is known to have, so the one drawn must stay.
    if (column(*master_, onNode).size() < 2) return;
    // What they have used there since the last report is lost with their rows.
    for (const std::string& email : column(
             *master_, fmt::format("SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id "
                                   "WHERE inbound_id = {}",
                                   id)))
      if (used_.contains(email)) used_[email] = std::nullopt;
    // The draws are written to the log, so that the steps that led to a failure can be read there
    // in order.
    logger::Info("drawn: delete inbound {}", id);
    call(*master_, fmt::format("/inbounds/del/{}", id), {});
  }

  // A node's traffic counts from the first report on.
  void useSome() {
    const Member& node = any(nodes_);
    // Takes the clients for whom the master has a counter on this node, which means that they have
    // been reported.
    for (const std::string& email : column(
             *master_, fmt::format("SELECT email FROM node_client_traffics WHERE node_id = {}", node.Id))) {
      const auto known = used_.find(email);
      if (known == used_.end() || !known->second || draw(2)) continue;
      // The node may have dropped him since. Then the bytes would be charged to nobody, and the
      // account of the test would be wrong.
      if (column(*node.Panel, "SELECT email FROM client_traffics WHERE email = '" + email + "'").empty())
        continue;
      const auto bytes = static_cast<std::int64_t>(draw(1000));
      // The bytes go up and one more goes down, so that both directions are in use; the test adds
      // up the two.
      use(*node.Panel, email, bytes, 1);
      *known->second += bytes + 1;
    }
  }

  bool isSound() {
    return std::ranges::all_of(nodes_,
                               [](const Member& node) { return node.Wire->Now == Wire::State::Sound; });
  }

  // What the old counters of a node had in store is lost if it can't be asked before.
  void beginAnew(const std::string& email, const std::function<void()>& change) {
    // With sound lines, a round before the change collects what has been used so far, and a round
    // after it makes the new beginning known. So the sum stays certain. Otherwise it is marked as
    // unknown, which also replaces what the change has noted.
    if (isSound()) syncAll();
    change();
    if (isSound()) syncAll();
    else used_[email] = std::nullopt;
  }

  void reset(const std::string& email) {
    beginAnew(email, [&] {
      call(*master_, "/clients/resetTraffic/" + email, {});
      // A sum that was unknown stays so.
      if (used_[email]) used_[email] = 0;
    });
  }

  std::string stored(const std::string& value, const std::string& email) {
    // The empty text turns numbers into text. The client has to be there, which the callers have
    // made sure of.
    return column(*master_, fmt::format("SELECT {} || '' FROM clients WHERE email = '{}'", value, email))
        .at(0);
  }

  // The panel that added a client may not have seen it on the node yet. Then the later values count, by the
  // second.
  static void letGrowOld(const std::string& email) {
    if (email.starts_with("x")) std::this_thread::sleep_for(std::chrono::seconds(1));
  }

  void rename(const std::string& email) {
    const std::string next = fmt::format("c{}", ++named_);
    // The account goes along with the new name, as it is the same person. His quota stays under
    // the old name, and compare accepts that nobody has that name any more.
    used_[next] = used_[email];
    former_[next] = email;
    letGrowOld(email);
    call(*master_, "/clients/update/" + email,
         {{"email", next},
          {"enable", true},
          {"subId", stored("sub_id", email)},
          {"totalGB", std::stoll(stored("total_gb", email))}});
    used_.erase(email);
  }

  // Often to the port that another one has left, and with it to that one's tag.
  void moveInbound() {
    const auto inbounds = farInbounds();
    if (inbounds.empty()) return;
    const std::int64_t id = any(inbounds);
    json::object inbound = master_->Get(fmt::format("/inbounds/get/{}", id)).at("obj").as_object();
    const std::int64_t old = inbound.at("port").to_number<std::int64_t>();
    // A new port if none has been left yet, or else in one of three cases; otherwise a port on
    // which an inbound has been.
    inbound["port"] = left_.empty() || !draw(3) ? test::FreePort() : any(left_);
    logger::Info("drawn: move inbound {} from {} to {}", id, old, CompactJson(inbound["port"]));
    // The port may be taken again by now, and then the change is refused. Only a change that was
    // made leaves a port behind.
    if (master_->Post(fmt::format("/inbounds/update/{}", id), inbound).at("success") == true)
      left_.insert(old);
  }

  // Either another master of the same nodes, or a node with its own operator.
  const RunningPanel& elsewhere() { return draw(2) ? *other_ : *any(nodes_).Panel; }

  // The client may have been on other inbounds, too.
  void deleteClientElsewhere() {
    const RunningPanel& panel = elsewhere();
    // Leaves out those who are marked as gone and whose rows are merely kept.
    const auto emails = column(panel, "SELECT email FROM clients WHERE sync_orphaned_at = 0");
    if (emails.empty()) return;
    const std::string& email = any(emails);
    logger::Info("drawn: delete {} elsewhere", email);
    panel.Post("/clients/del/" + email, {});  // it may be gone already
    deletedElsewhere_.insert(email);
  }

  // The panel that has deleted him may not have heard of his latest names.
  bool mayBeGone(const std::string& email) const {
    // Goes back through all names that he has had. If c9 was c5 and c5 was deleted elsewhere, c9
    // may be gone as well. A name follows an older one each time, so this comes to an end.
    const auto former = former_.find(email);
    return deletedElsewhere_.contains(email) || (former != former_.end() && mayBeGone(former->second));
  }

  void changeElsewhere() {
    const RunningPanel& panel = elsewhere();
    const auto inbounds =
        panel.Panel->Wings.Storage.Database.Query<std::int64_t>("SELECT id FROM inbounds").value();
    const auto emails = column(panel, "SELECT email FROM clients WHERE sync_orphaned_at = 0");
    if (!emails.empty() && draw(2)) {
      const char* route = draw(2) ? "/clients/bulkEnable" : "/clients/bulkDisable";
      const std::string& email = any(emails);
      quotas_.erase(email);  // it is sent as this panel knows the client
      call(panel, route, {{"emails", {email}}});
    } else if (!inbounds.empty()) {
      // The letter tells that he was added elsewhere. The master hears of him later, and may never
      // do so if his inbound goes first; compare allows for that.
      const std::string email = fmt::format("x{}", ++named_);
      call(panel, "/clients/add",
           {{"client", {{"email", email}, {"enable", true}, {"subId", email}}},
            {"inboundIds", {any(inbounds)}}});
      used_[email] = 0;
    }
  }

  void step() {
    const std::string email = used_.empty() ? "" : any(used_).first;
    // The account may have somebody whom the master hasn't heard of yet, or no longer has. Steps
    // on a single client are left out then.
    const bool isKnown = !column(*master_, "SELECT email FROM clients WHERE email = '" + email + "'").empty();
    // One number of 22 for each step. Those with several numbers come up more often: traffic has
    // three, a reset one.
    const std::size_t drawn = draw(22);
    logger::Info("drawn: {} with {}", drawn, email);
    switch (drawn) {
      case 18:
      case 19: return deleteClientElsewhere();
      case 20:
      case 21: return moveInbound();
      case 14:
      case 15: return changeElsewhere();
      case 16: return isKnown ? reset(email) : void();
      case 17: return isKnown ? rename(email) : void();
      case 0: {
        // Automatic tags follow the port.
        const std::string tag = draw(2) ? fmt::format("t{}", ++named_) : "";
        addInbound(*master_, tag, test::FreePort(), any(nodes_).Id);
        return;
      }
      case 1:
      case 2: return addClient();
      case 3:
        if (isKnown) {
          letGrowOld(email);
          // Zero or at least 2^40 bytes. The clients use less than 1001 bytes at a time, so nobody
          // is ended by his quota, which would make the comparison depend on the moment.
          quotas_[email] = static_cast<std::int64_t>(draw(9)) << 40;
          call(*master_, "/clients/update/" + email,
               {{"email", email},
                {"enable", draw(3) > 0},
                {"subId", stored("sub_id", email)},
                {"totalGB", quotas_[email]},
                {"comment", std::to_string(draw(9))}});
        }
        return;
      case 4:
        if (isKnown) {
          call(*master_, "/clients/del/" + email, {});
          // He must be gone in the end, so nothing is expected of him.
          used_.erase(email);
        }
        return;
      case 5: return deleteInbound();
      case 6:
      case 7:
      case 8: return useSome();
      case 9: any(nodes_).Wire->Now = Wire::State::CutOff; return;
      case 10: any(nodes_).Wire->Now = Wire::State::LosesAnswers; return;
      case 11: any(nodes_).Wire->Now = Wire::State::Sound; return;
      // One of three restarts is that of the master.
      case 12: return restart(draw(3) ? *any(nodes_).Panel : *master_);
      // The one number left is 13.
      default: syncAll();
    }
  }

  void syncAll() {
    for (const Member& node : nodes_) {
      probe(node.Id);
      sync(node.Id);
      // The other main panel takes part now and then only, so that it often works with an older
      // picture of the nodes.
      if (draw(2)) syncOther(node);
    }
  }

  void syncOther(const Member& node) {
    probe(*other_, node.IdAtOther);
    sync(*other_, node.IdAtOther);
  }

  bool isSettled() {
    return std::ranges::all_of(std::array{master_, other_}, [](const RunningPanel* panel) {
      return column(*panel, "SELECT name FROM nodes WHERE config_dirty").empty();
    });
  }

  // Two masters that disagree need some rounds, in which each looks settled now and then.
  void rest() {
    for (const Member& node : nodes_) node.Wire->Now = Wire::State::Sound;
    int calm = 0;
    // Four settled rounds in a row are needed, and one with something pending starts the count
    // anew. After 60 rounds it gives up, and the check below fails, as panels that go on
    // correcting each other would never come to rest.
    for (int i = 0; i < 60 && calm < 4; ++i) {
      syncAll();
      for (const Member& node : nodes_) syncOther(node);
      calm = isSettled() ? calm + 1 : 0;
    }
    EXPECT_EQ(calm, 4);
  }

  // Each master has comments of its own. Equal values may have been decided at different times.
  static std::vector<std::string> comparable(std::vector<std::string> inbounds) {
    static const std::regex own(R"-("(comment|dates)": "[^"]*",\s*|"updated_at": \d+)-");
    // Takes out what may differ between panels that agree: the comments, the dates, and the times
    // of the last change.
    for (std::string& inbound : inbounds) inbound = std::regex_replace(inbound, own, "");
    return inbounds;
  }
  static std::vector<std::string> disagreementsOf(const RunningPanel& node) {
    static const std::regex comment("comment [^,]*, ");
    // Each line has the entry in an inbound and the row in the directory, as "...: entry;
    // directory: row".
    auto lines = test::Disagreements(node.Panel->Wings.Storage.Database);
    std::erase_if(lines, [](const std::string& line) {
      const std::string rest = std::regex_replace(line, comment, "");
      const auto entry = rest.find(": "), row = rest.find("; directory: ");
      // Drops a line if its two halves are equal without the comments. The first half begins 2
      // characters after the place of ": ", the second 13 after that of "; directory: ", which are
      // the lengths of these separators.
      return row != std::string::npos && rest.substr(entry + 2, row - entry - 2) == rest.substr(row + 13);
    });
    return lines;
  }

  void compare() {
    for (const auto& [panel, wire, id, atOther] : nodes_) {
      std::vector<std::string> expected;
      const auto stored = master().Storage.Database.Query<std::string, std::string>(
          "SELECT tag, port || remark || settings FROM inbounds WHERE node_id = ?", id);
      // An inbound may have another tag on the node than at the master, so the tag is translated
      // before the comparison.
      for (const auto& [tag, rest] : *stored) expected.push_back(TagOnNode(tag, id) + rest);
      // The order doesn't matter, but neither side may have an inbound or a client that the other
      // lacks.
      EXPECT_THAT(comparable(column(*panel, "SELECT tag || port || remark || settings FROM inbounds")),
                  testing::UnorderedElementsAreArray(comparable(expected)));
      EXPECT_THAT(disagreementsOf(*panel), IsEmpty());
      const char* clients =
          "SELECT port || email || clients.enable FROM clients JOIN client_inbounds ON client_id = "
          "clients.id JOIN inbounds ON inbounds.id = inbound_id WHERE ";
      // A subset is enough: what the other main panel has of this node must be there, but it need
      // not have everything.
      EXPECT_THAT(column(*other_, fmt::format("{} node_id = {}", clients, atOther)),
                  testing::IsSubsetOf(column(*panel, std::string(clients) + "TRUE")))
          << "the other master";
    }
    EXPECT_THAT(test::Disagreements(master().Storage.Database), IsEmpty());
    // A client that was added elsewhere may have gone with its inbound.
    std::erase_if(used_, [&](const auto& client) {
      const std::string isIt = " WHERE email = '" + client.first + "'";
      // Such a client is left out of the account if he is nowhere any more: neither at the master
      // nor on an inbound of any node. If he is still somewhere, he is checked like the others.
      return (client.first.starts_with("x") || mayBeGone(client.first)) &&
             column(*master_, "SELECT email FROM clients" + isIt + " AND sync_orphaned_at = 0").empty() &&
             std::ranges::all_of(nodes_, [&](const Member& node) {
               return column(
                          *node.Panel,
                          "SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id" + isIt)
                   .empty();
             });
    });
    // Who puts a client back that was deleted gives it the quota that it had there.
    std::erase_if(quotas_, [&](const auto& quota) { return mayBeGone(quota.first); });
    // Nobody under that name is fine, too, as he may have been renamed or deleted since.
    for (const auto& [email, quota] : quotas_)
      EXPECT_THAT(column(*master_, "SELECT total_gb || '' FROM clients WHERE email = '" + email + "'"),
                  testing::AnyOf(IsEmpty(), ElementsAre(std::to_string(quota))))
          << email;
    for (const auto& [email, bytes] : used_) {
      EXPECT_THAT(column(*master_, "SELECT email FROM clients WHERE email = '" + email + "'"),
                  ElementsAre(email));
      // He must be there, but the sum is compared only where it is certain: not after a loss that
      // the test has caused, and not if he may have been deleted and put back.
      if (!bytes || mayBeGone(email)) continue;
      EXPECT_THAT(column(*master_, "SELECT up + down FROM client_traffics WHERE email = '" + email + "'"),
                  ElementsAre(std::to_string(*bytes)))
          << email;
    }
    std::vector<std::string> expected;
    for (const auto& [email, bytes] : used_) expected.push_back(email);
    // The other direction: the master has nobody beyond those whom the test expects.
    EXPECT_THAT(column(*master_, "SELECT email FROM clients WHERE sync_orphaned_at = 0"),
                testing::UnorderedElementsAreArray(expected));
  }

  std::mt19937 random_;
  std::vector<Member> nodes_;
  RunningPanel* other_ = nullptr;  // leads the same nodes
  std::int64_t local_ = 0;
  int named_ = 0;
  std::set<std::int64_t> left_;  // ports on which an inbound has been
  std::map<std::string, std::optional<std::int64_t>> used_;  // bytes by email; nullopt if that can't be known
  std::map<std::string, std::int64_t> quotas_;  // as last set at the master, by email
  std::map<std::string, std::string> former_;  // names at the master, by those that followed them
  std::set<std::string> deletedElsewhere_;  // by the names that they had there
};

TEST_P(NodeFaultsTest, WhateverHappensThePanelsAgreeInTheEndAndEachByteIsChargedOnce) {
  const char* wanted = std::getenv("NODE_SYNC_SEEDS");
  constexpr int largeSeed = 4;
  int first = 1, last = largeSeed;
  // "17-19" gives two numbers, which are used as they are. "300" gives only one, which was read
  // into first; it becomes the last seed, and the first is 1.
  if (wanted && std::sscanf(wanted, "%d-%d", &first, &last) == 1) last = std::exchange(first, 1);
  // Stops at the first seed that fails, as the next ones go on with the same panels and would fail
  // for the same reason.
  for (int seed = first; seed <= last && !HasFailure(); ++seed) {
    logger::Info("seed {}", seed);
    SCOPED_TRACE(fmt::format("seed {}", seed));
    random_.seed(seed);
    // The large inbound comes only with this seed, as it makes the line slow for everything after
    // it.
    if (seed == largeSeed) {
      addLargeInboundBehindSlowLine();
      rest();
    }
    for (int i = 0; i < 25; ++i) step();
    // All lines are repaired here, so what is compared is the state after the faults, however many
    // were drawn.
    rest();
    compare();
  }
}

TEST_ON_BOTH_ENGINES(NodeSyncTest);
TEST_ON_BOTH_ENGINES(NodeFaultsTest);

}  // namespace
