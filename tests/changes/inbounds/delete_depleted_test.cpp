/*
 * Checks the deletion of clients whose time is over, from one inbound or from all of them. SetUp()
 * builds four inbounds that differ in who is left afterwards: "web" keeps two clients, "old" and
 * "far" lose their last one, and "new" had none. The tests call delDepleted() with a number or
 * with nullopt and look at the inbounds, the directory, the calls to the core and the mark of the
 * node.
 */
#include <gmock/gmock.h>

#include "changes/inbounds/inbounds.h"
#include "changes/traffic/traffic_fixture.h"
#include "store/directory/rows.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class DepletedClientsTest : public test::TrafficTest {
 protected:
  void SetUp() override {
    TrafficTest::SetUp();
    // A skip in the base class returns from its own SetUp() alone, so without this line the setup
    // would go on with a fixture that isn't ready.
    if (IsSkipped()) return;
    Client renews = over("renews");
    // His time is over too, but with a renewal period he is going to be served again and doesn't
    // count as depleted.
    renews.Reset = 30;
    web_ = AddInbound({.Protocol = "vless", .Tag = "web"},
                      {over("only here"), over("shared"), renews, Named("ann")});
    AddInbound({.Protocol = "trojan", .Tag = "old"}, {over("shared")});
    AddInbound({.Protocol = "vless", .Tag = "far", .NodeID = node_ = AddNode()}, {over("shared")});
    AddInbound({.Protocol = "vless", .Tag = "new"});
    // Creating the inbounds may have marked the node. It starts unmarked, so that a mark seen
    // later comes from the deletion.
    ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false));
  }

  Client over(const std::string& email) {
    Client client = Named(email);
    client.ExpiryTime = Now - 1000;
    return client;
  }
  Result<void> delDepleted(std::optional<std::int64_t> id) {
    return Changes().Inbounds.DelDepletedClients(id);
  }
  std::vector<std::string> tags() {
    return Database().Query<std::string>("SELECT tag FROM inbounds").value();
  }

  std::int64_t web_ = 0;
  std::int64_t node_ = 0;
};

// With a number given, the others keep "shared", the node isn't marked and no inbound is deleted.
TEST_P(DepletedClientsTest, TheyLeaveOneInboundAndNobodyElseDoes) {
  ASSERT_TRUE(delDepleted(web_));
  EXPECT_THAT(EmailsOn(web_), ElementsAre("renews", "ann"));
  EXPECT_TRUE(store::GetRecordByEmail(Database(), "only here")) << "the directory keeps him";
  EXPECT_THAT(tags(), UnorderedElementsAre("web", "old", "far", "new"));
  EXPECT_FALSE(IsDirty(node_));
  EXPECT_GT(Restarts(), 0);

  ASSERT_TRUE(delDepleted(web_));
  EXPECT_EQ(Restarts(), 0) << "nobody is left";
}

TEST_P(DepletedClientsTest, WhoeverIsExtendedAndComesBackIsServedAgain) {
  Use();
  // The traffic run has switched him off by now. Being extended and attached again has to undo
  // that, since he would come back disabled otherwise.
  EXPECT_FALSE(StoredClient(web_, "only here").Enable);
  ASSERT_TRUE(delDepleted(web_));
  changes::Directory& directory = Changes().Directory;
  ASSERT_TRUE(directory.ChangeClientExpiryByEmail("only here", [&](UnixMs) { return Now + test::Day; }));
  ASSERT_TRUE(directory.AttachByEmail("only here", {web_}));
  EXPECT_TRUE(StoredClient(web_, "only here").Enable);
}

TEST_P(DepletedClientsTest, AnInboundGoesWithItsLastClientUnlessAnythingFails) {
  ASSERT_TRUE(Settings().SetString(
      "xrayTemplateConfig", R"({"routing":{"rules":[{"inboundTag":["old"],"outboundTag":"direct"}]}})"));
  const auto before = test::Dump(Database());
  for (int statement = 0;; ++statement) {
    FailAt(statement);
    const auto done = delDepleted(std::nullopt);
    if (!FailNoMore()) break;
    if (done) continue;
    // A failed run leaves the database as it was and calls no server, so the next round starts
    // from the same state.
    ASSERT_EQ(test::Dump(Database()), before) << statement;
    ASSERT_THAT(Calls(), IsEmpty());
  }
  EXPECT_THAT(tags(), UnorderedElementsAre("web", "new"))
      << "an inbound without clients may be yet to get some";
  EXPECT_TRUE(store::GetRecordByEmail(Database(), "shared"));
  EXPECT_THAT(Calls(), ElementsAre("local: DelInbound old"));
  EXPECT_TRUE(IsDirty(node_));
  // The routing rule that named the deleted inbound goes with it.
  EXPECT_FALSE(Settings().GetXrayConfigTemplate()->contains("old"));
}

TEST_P(DepletedClientsTest, OneInboundThatCannotBeReadKeepsAllAsTheyAre) {
  // A lone brace isn't JSON. The unreadable inbound has no depleted client itself, yet nothing is
  // deleted from the others either.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{' WHERE tag = 'new'"));
  const auto before = test::Dump(Database());
  EXPECT_FALSE(delDepleted(std::nullopt));
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_ON_BOTH_ENGINES(DepletedClientsTest);

}  // namespace
