/*
 * Follows a node's row from its insertion through heartbeats to its deletion, and counts the
 * clients behind it. The token is sealed with the row's own id, a heartbeat overwrites
 * measurements but keeps identity, and a deletion takes along the rows that refer to the node,
 * provided that no inbound does. The counts are grouped either by the node that was asked or by
 * the panel an inbound comes from.
 */
#include "store/nodes/rows.h"

#include "model/traffic/ips.h"
#include "model/traffic/rows.h"
#include "store/clients_fixture.h"
#include "store/nodes/counts.h"

namespace {

class NodeRowsTest : public test::ClientsTest {
 protected:
  const Codec codec_{"k1", {{"k1", std::string(32, 'k')}}};
};

TEST_P(NodeRowsTest, ATokenIsSealedForItsOwnRow) {
  const auto insert = [&](const Codec& codec, const char* name, const char* token) {
    // Enable is set to false to show that the insertion stores it as given.
    const Node node{.Name = name, .ApiToken = token, .Enable = false};
    return Writer().Run([&](store::Write& write) { return store::InsertNode(write, codec, node); }).value();
  };
  const Node sealed = store::GetNode(Database(), insert(codec_, "a", "secret")).value();
  EXPECT_FALSE(sealed.Enable);
  EXPECT_TRUE(Codec::IsEncrypted(sealed.ApiToken));
  EXPECT_EQ(codec_.Decrypt(sealed.Id, sealed.ApiToken), "secret");
  // The ciphertext is bound to the id, so copying it into another node's row makes it unreadable.
  EXPECT_FALSE(codec_.Decrypt(sealed.Id + 1, sealed.ApiToken));
  // A codec without keys stores the token as it is; with a key, an empty token still stays empty.
  EXPECT_EQ(store::GetNode(Database(), insert(Codec(), "b", "plain"))->ApiToken, "plain");
  EXPECT_EQ(store::GetNode(Database(), insert(codec_, "c", ""))->ApiToken, "");
  // The name "a" is taken. The insertion fails and leaves no row, hence the three nodes below.
  EXPECT_FALSE(
      Writer().Run([&](store::Write& write) { return store::InsertNode(write, codec_, {.Name = "a"}); }));
  EXPECT_EQ(store::GetNodes(Database())->size(), 3);
}

TEST_P(NodeRowsTest, AProbeThatFailedBlanksTheFiguresButNotTheIdentity) {
  const std::int64_t id = db::Insert(Database(), Node{.Name = "a", .ConfigDirty = true}).value();
  const auto update = [&](const NodeHeartbeat& beat) {
    EXPECT_EQ(Write([&](store::Write& write) { return store::UpdateHeartbeat(write, beat); }), "");
    return store::GetNode(Database(), id).value();
  };
  update({{.PanelVersion = "3.1", .CpuPct = 50}, id, "online", "g"});
  // Carries only the error and the id. The version and the CPU figure are overwritten with blanks
  // and the status falls to "offline", but an empty guid does not replace the known "g".
  const Node node = update({{.LastError = "timeout"}, id});
  EXPECT_EQ(node.Status, "offline");
  EXPECT_EQ(node.LastError, "timeout");
  EXPECT_EQ(node.PanelVersion, "");
  EXPECT_EQ(node.CpuPct, 0);
  EXPECT_EQ(node.Guid, "g");
  EXPECT_EQ(node.Name, "a");
  EXPECT_TRUE(node.ConfigDirty);
}

TEST_P(NodeRowsTest, ANodeGoesWithItsTracesButNotWithItsInbounds) {
  const std::int64_t id = db::Insert(Database(), Node{.Name = "a", .Guid = "g"}).value();
  AddInbound(1, "vless", R"([{"email": "ann"}])", "", id);
  const auto remove = [&] {
    return Write([&](store::Write& write) { return store::DeleteNode(write, id); });
  };
  EXPECT_EQ(remove(), "cannot delete node: 1 inbound(s) still attached to it; detach or delete them first\n");
  // Puts this node's id into the tables that have such a column, so that a table the deletion
  // forgets shows up in TablesWith below.
  FillTablesWith("node_id", std::to_string(id));
  // Inbounds block the deletion, so they have to be detached first.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET node_id = NULL"));
  // Addresses may be filed under the node's guid or under the key made from its id. Both must go,
  // while those of another panel stay.
  for (const std::string& guid : {std::string("g"), NodeKey(id), std::string("other")})
    ASSERT_TRUE(db::Insert(Database(), NodeClientIp{.NodeGuid = guid, .Email = "ann", .Ips = {"[]"}}));
  EXPECT_EQ(remove(), "");
  EXPECT_EQ(Column("SELECT node_guid FROM node_client_ips"), "other");
  EXPECT_EQ(TablesWith("node_id", std::to_string(id)), "");
  EXPECT_EQ(Column("SELECT name FROM nodes"), "");
}

TEST_P(NodeRowsTest, EachClientCountsOnceForItsPanel) {
  AddInbound(1, "vless", R"([{"email": "ann"}, {"email": "bob"}])", "", 4);
  AddInbound(2, "vless", R"([{"email": "ann"}, {"email": "eve"}])", "", 4);
  AddInbound(3, "vless", R"([{"email": "ann"}])", "", 5);
  AddInbound(6, "vless", R"([{"email": "ann"}])");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET origin_node_guid = 'below' WHERE id = 2"));
  // Clears the traffic rows so that only ann's counts: 2 up and 3 down reach her total of 5, which
  // makes her depleted.
  ASSERT_TRUE(Database().Execute("DELETE FROM client_traffics"));
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "ann", .Up = 2, .Down = 3, .Total = 5}));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET enable = ?", true));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET enable = ? WHERE email = 'bob'", false));
  // The three numbers are depleted, disabled and active, in this order.
  const auto text = [](const store::NodeCountsByKey& counts) {
    std::string lines;
    for (const auto& [key, count] : counts)
      lines += fmt::format("{}: {} inbounds, {} {} {}\n", key, count.Inbounds, count.Depleted, count.Disabled,
                           count.Active);
    return lines;
  };
  // Ann is on two inbounds of node 4 but is counted once: ann depleted, bob disabled, eve active.
  EXPECT_EQ(text(store::CountByNode(Database(), Now).value()),
            "node:4: 2 inbounds, 1 1 1\nnode:5: 1 inbounds, 1 0 0\n");
  // Inbound 2 now counts for "below", so ann appears under both keys. The panel's own inbound is
  // counted, but its clients are not.
  EXPECT_EQ(text(store::CountByPanel(Database(), "own", {}, Now).value()),
            "below: 1 inbounds, 1 0 1\nnode:4: 1 inbounds, 1 1 0\nnode:5: 1 inbounds, 1 0 0\n"
            "own: 1 inbounds, 0 0 0\n");
  // A guid named here gets no line of its own; its inbound falls back to the node that reported
  // it.
  EXPECT_EQ(text(store::CountByPanel(Database(), "own", {"below"}, Now).value()),
            "node:4: 2 inbounds, 1 1 1\nnode:5: 1 inbounds, 1 0 0\nown: 1 inbounds, 0 0 0\n");
}

TEST_ON_BOTH_ENGINES(NodeRowsTest);

}  // namespace
