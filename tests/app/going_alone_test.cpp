// A new server has taken the place of the main one, which then goes on as a panel of its own.
#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "support/ports.h"

namespace {

using test::RunningPanel;
using testing::ElementsAre;
using testing::IsEmpty;

// The master runs on the engine under test. Each test adds a spare, which restores the master's
// backup and takes its place.
class GoingAloneTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    master_ = &StartPanel(On(GetParam()));
    node_ = &StartPanel();
  }

  // Runs what would otherwise happen in the background. A change may need several rounds, as when
  // it goes from one node to the panel and from there to another node.
  static void settle(const RunningPanel& panel, const std::vector<std::int64_t>& nodes) {
    for (int run = 0; run < 4; ++run)
      for (const std::int64_t id : nodes) {
        probe(panel, id);
        sync(panel, id);
      }
  }

  // Gives "replaced" once another server has taken over, and nothing for a panel that leads or
  // goes alone.
  static std::string leadOf(const RunningPanel& panel) {
    return panel.Panel->Wings.Host.Monitor.RefreshStatus().Lead;
  }

  static std::string guidOf(const RunningPanel& panel) {
    return panel.Panel->Wings.Storage.Settings.GetPanelGuid().value();
  }

  // Returns who is served where, and with which link.
  static std::vector<std::string> servedBy(const RunningPanel& panel) {
    // A client without an inbound falls out of the joins. The fixed order lets two results be
    // compared directly.
    return column(panel,
                  "SELECT inbounds.tag || ' ' || clients.email || ' ' || clients.sub_id || ' ' || "
                  "clients.enable FROM clients JOIN client_inbounds ON client_id = clients.id "
                  "JOIN inbounds ON inbounds.id = inbound_id ORDER BY inbounds.tag, clients.email");
  }
};

TEST_P(GoingAloneTest, TheOldServerKeepsItsClientsAndTheNewOneItsNodes) {
  const std::int64_t local = addInbound(*master_, "local", test::FreePort());
  const std::int64_t nodeId = connect();
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), nodeId);
  // One client is at home, one on the node and one on both, so each case of parting is covered.
  for (const auto& [email, inbounds] :
       {std::pair<const char*, json::array>{"here", {local}}, {"both", {local, far}}, {"there", {far}}})
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}}}, {"inboundIds", inbounds}});
  // Services that two panels with the same data must not both run. They go with the new server.
  const store::Settings::Texts ofTheNewOne{{"tgBotEnable", "true"},
                                           {"discordBotEnable", "true"},
                                           {"smtpEnable", "true"},
                                           {"warp", R"({"device_id": "d"})"}};
  ASSERT_TRUE(master().Storage.Settings.SetAll(ofTheNewOne));
  settle(*master_, {nodeId});
  EXPECT_EQ(master_->Post("/server/goOnAlone", {}).at("success"), false) << "it leads";

  RunningPanel& spare = StartPanel(On(GetParam()));
  restoreOnThePage(spare, backUp(*master_), master_->Authorization);
  call(spare, "/server/takeOver", {});
  // The spare goes first, so that the node already follows it when the old master asks and learns
  // that it is replaced.
  settle(spare, {nodeId});
  settle(*master_, {nodeId});
  ASSERT_EQ(leadOf(*master_), "replaced");
  const auto atSpare = servedBy(spare), atNode = servedBy(*node_);
  // "both" and "there" are served on the node; "here" is not.
  ASSERT_EQ(atNode.size(), 2U);

  call(*master_, "/server/goOnAlone", {});
  EXPECT_EQ(leadOf(*master_), "");
  // The backup gave both panels the same identity, so the one that goes alone needs another.
  EXPECT_NE(guidOf(*master_), guidOf(spare));
  // The old server has its switches off and the WARP account emptied, while the spare keeps its
  // values.
  for (const auto& [key, value] : ofTheNewOne) {
    EXPECT_EQ(master().Storage.Settings.GetString(key).value(), key == "warp" ? "" : "false");
    EXPECT_EQ(spare.Panel->Wings.Storage.Settings.GetString(key).value(), value);
  }
  // The node and its inbound are gone from the old server, but all three clients stay, even
  // "there", who has no inbound left.
  EXPECT_THAT(column(*master_, "SELECT name FROM nodes"), IsEmpty());
  EXPECT_THAT(column(*master_, "SELECT tag FROM inbounds"), ElementsAre("local"));
  EXPECT_THAT(column(*master_, "SELECT email FROM clients ORDER BY email"),
              ElementsAre("both", "here", "there"));

  // Taking over once more at either panel must not make the other one step back, now that they are
  // strangers.
  for (const RunningPanel* panel : {master_, &spare}) {
    call(*panel, "/server/takeOver", {});
    settle(spare, {nodeId});
    for (const RunningPanel* one : {master_, &spare}) EXPECT_EQ(leadOf(*one), "");
  }
  // What the old server does to clients of the same names must reach neither the node nor the
  // spare.
  call(*master_, "/clients/bulkDel", {{"emails", {"both", "there"}}});
  call(*master_, "/clients/bulkDisable", {{"emails", {"here"}}});
  settle(spare, {nodeId});
  EXPECT_EQ(servedBy(*node_), atNode);
  EXPECT_EQ(servedBy(spare), atSpare);
}

TEST_P(GoingAloneTest, TheOldServerBecomesANodeOfTheNewOne) {
  const std::int64_t local = addInbound(*master_, "local", test::FreePort());
  call(*master_, "/clients/add",
       {{"client", {{"email", "ann"}, {"enable", true}, {"totalGB", 1000}}}, {"inboundIds", {local}}});
  // Charged before the backup, so both servers start with these 100 bytes.
  EXPECT_TRUE(master().Traffic.Charge.AddTraffic({}, {{.Email = "ann", .Up = 100}}));
  RunningPanel& spare = StartPanel(On(GetParam()));
  restoreOnThePage(spare, backUp(*master_), master_->Authorization);
  call(spare, "/server/takeOver", {});
  // There is no node from which the master could learn that it is replaced, so it is told
  // directly. Going alone is refused to a panel that leads.
  call(*master_, "/server/stepBack", {});
  EXPECT_EQ(leadOf(*master_), "replaced");
  call(*master_, "/server/goOnAlone", {});
  const auto served = servedBy(*master_);

  const std::int64_t id = connect(spare, request(*master_, master_->Port));
  settle(spare, {id});
  // Joining as a node must not change whom the old server serves.
  EXPECT_EQ(servedBy(*master_), served);
  EXPECT_EQ(servedBy(spare).size(), 2U) << "of ann, here and there";
  EXPECT_EQ(leadOf(*master_), "");
  EXPECT_TRUE(master().Traffic.Charge.AddTraffic({}, {{.Email = "ann", .Up = 10}}));
  call(spare, "/clients/bulkDisable", {{"emails", {"ann"}}});
  settle(spare, {id});
  EXPECT_THAT(column(*master_, "SELECT email FROM clients WHERE enable"), IsEmpty());
  // 100 from before the backup and 10 since. Had the shared 100 been counted again as the node's
  // traffic, 210 would stand here.
  EXPECT_THAT(column(spare, "SELECT '' || up FROM client_traffics"), ElementsAre("110"));
}

// People may have paid at either server while they were apart.
TEST_P(GoingAloneTest, TheLaterTermsCountOnceTheOldServerIsANode) {
  const std::int64_t local = addInbound(*master_, "local", test::FreePort());
  const std::int64_t nodeId = connect();
  const std::int64_t far = addInbound(*master_, "far", test::FreePort(), nodeId);
  // The end lies decades ahead, so nobody runs out during the test and a change shows as whole
  // days.
  constexpr UnixMs day = 86'400'000, end = 4'000'000'000'000;
  for (const char* email : {"both", "new", "old", "off"})
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"expiryTime", end}, {"totalGB", 1000}}},
          {"inboundIds", {local, far}}});
  settle(*master_, {nodeId});
  RunningPanel& spare = StartPanel(On(GetParam()));
  restoreOnThePage(spare, backUp(*master_), master_->Authorization);
  call(spare, "/server/takeOver", {});
  call(*master_, "/server/stepBack", {});
  call(*master_, "/server/goOnAlone", {});

  // Done at the old server before the spare's adjustment below. "both" is changed on each side,
  // which tells whose terms win.
  call(*master_, "/clients/bulkAdjust", {{"emails", {"both", "old"}}, {"addDays", 7}, {"addBytes", 7}});
  call(*master_, "/clients/bulkDisable", {{"emails", {"off"}}});
  call(spare, "/clients/bulkAdjust", {{"emails", {"both", "new"}}, {"addDays", 1}, {"addBytes", 1}});
  const std::int64_t id = connect(spare, request(*master_, master_->Port));
  // The node of the spare hears of the old server's changes through the spare, which takes more
  // than one step.
  settle(spare, {id, nodeId});
  // Writes terms as a distance from the start: "old" has 7 days more and 1000 + 7 bytes, which
  // reads "old +7 1007".
  const std::string terms = fmt::format(
      "SELECT email || ' +' || ((expiry_time - {}) / {}) || ' ' || total_gb || "
      "CASE WHEN enable THEN '' ELSE ' off' END FROM clients ORDER BY email",
      end, day);
  // "both" ends with the spare's later +1, neither with +7 nor with the sum of 8. Changes made on
  // one side alone hold everywhere, the switch of "off" included.
  for (const RunningPanel* panel : {master_, &spare, node_})
    EXPECT_THAT(column(*panel, terms),
                ElementsAre("both +1 1001", "new +1 1001", "off +0 1000 off", "old +7 1007"));
}

TEST_ON_BOTH_ENGINES(GoingAloneTest);

}  // namespace
