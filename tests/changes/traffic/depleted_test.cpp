/*
 * Checks what is left after clients whose time is up are deleted: inbound lists, traffic rows,
 * node marks and core restarts. One client sits on a local inbound and on a node's inbound; one
 * test clears a single inbound, the other clears all of them while one statement after another
 * fails.
 */
#include "changes/traffic/traffic_fixture.h"
#include "store/traffic/resets.h"

namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

class DepletedClientsTest : public test::TrafficTest {
 protected:
  void SetUp() override {
    TrafficTest::SetUp();
    if (IsSkipped()) return;
    const Client over{.ExpiryTime = Now - 1000, .Enable = true};
    // Just as expired as `over`, but Reset = 30 spares it from deletion.
    const Client renews{.ExpiryTime = Now - 1000, .Enable = true, .Reset = 30};
    web_ = AddInbound({.Protocol = "vless", .Tag = "web"},
                      {Limited("only here", over), Limited("shared", over), Limited("renews", renews)});
    AddInbound({.Protocol = "vless", .Tag = "far", .NodeID = node_ = AddNode()}, {Limited("shared", over)});
  }

  std::vector<std::string> rows() { return store::EmailsWithTraffic(Database()).value(); }

  std::int64_t web_ = 0;
  std::int64_t node_ = 0;
};

TEST_P(DepletedClientsTest, TheyLeaveOneInboundAndKeepTheirRowWhileAnotherListsThem) {
  ASSERT_TRUE(Traffic().DepletedClients.DelDepletedClients(web_));
  EXPECT_THAT(EmailsOn(web_), ElementsAre("renews"));
  EXPECT_THAT(rows(), UnorderedElementsAre("shared", "renews"));
  EXPECT_FALSE(IsDirty(node_));
  EXPECT_EQ(Restarts(), 1);
}

TEST_P(DepletedClientsTest, AnInboundGoesWithItsLastClientUnlessAnythingFails) {
  const auto before = test::Dump(Database());
  // Fails statement 0, then 1, and so on, until the number lies beyond what the deletion executes.
  // Before that, the dump must equal the earlier one, which proves the rollback.
  for (int statement = 0;; ++statement) {
    FailAt(statement);
    const auto done = Traffic().DepletedClients.DelDepletedClients(std::nullopt);
    FailNoMore();
    if (done) break;
    ASSERT_EQ(test::Dump(Database()), before) << statement;
  }
  EXPECT_THAT(Database().Query<std::string>("SELECT tag FROM inbounds").value(), ElementsAre("web"));
  EXPECT_THAT(rows(), ElementsAre("renews"));
  EXPECT_THAT(Calls(), ElementsAre("node 1: DelInbound far"));
  EXPECT_TRUE(IsDirty(node_));
}

TEST_ON_BOTH_ENGINES(DepletedClientsTest);

}  // namespace
