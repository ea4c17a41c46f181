/*
 * Checks how changes are routed between the panel's own runtime and the remote runtimes of its
 * nodes, with the nodes and inbounds stored in a database. The row of a node and the inbounds it
 * has reported decide whether a change is pushed at once or left for later. The router keeps the
 * runtimes it has built, so an edited row takes effect after an invalidation.
 */
#include "runtime/node/panel_router.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "model/node_notes.h"
#include "support/recording_runtime.h"
#include "support/store_fixture.h"

namespace {

class PanelRouterTest : public test::StoreTest {
 protected:
  // Names come from a counter, not from the database id, so expectations such as "node 2" depend
  // on the order of the addNode calls within a test.
  std::int64_t addNode(const std::string& status, bool enable = true) {
    const std::string name = fmt::format("node {}", ++nodes);
    return db::Insert(Database(), Node{.Name = name, .Enable = enable, .Status = status}).value();
  }

  const net::HttpClient http;
  const Codec codec;
  const runtime::NodeTransport transport{{.Http = http, .Codec = codec}};
  test::RecordingRouter servers;
  int nodes = 0;
};

TEST_P(PanelRouterTest, PlansWhereAChangeGoes) {
  const auto local = servers.RuntimeFor({}).value();
  runtime::PanelRouter router(Database(), local, &transport);
  // Inbound 5 is thereby known on the node under id 1, while 6 has no such row. That difference
  // alone separates the two plans for the node with status unknown.
  ASSERT_TRUE(db::Insert(Database(), SeenInbound{.InboundId = 5, .IdThere = 1}));
  // Flattens a plan into one text: the target's name or nobody, then ", later" if the node is to
  // be marked dirty. A failed lookup becomes its error text.
  const auto plan = [&](std::optional<std::int64_t> node, std::int64_t inboundId = 5) {
    const auto answer = router.NodePushPlan({.Id = inboundId, .NodeID = node});
    if (!answer) return answer.error().Text;
    return (answer->Target ? answer->Target->Name() : "nobody") + (answer->MarkDirty ? ", later" : "");
  };
  EXPECT_EQ(plan({}), "local");
  const std::int64_t unknown = addNode("unknown");
  EXPECT_EQ(plan(unknown), "node:node 1");
  EXPECT_EQ(plan(unknown, 6), "nobody, later") << "the node has yet to report this inbound";
  EXPECT_EQ(plan(addNode("offline")), "nobody, later");
  EXPECT_EQ(plan(addNode("online", false)), "nobody, later");
  EXPECT_EQ(plan(99), "record not found");

  // Without a transport no node can be reached, so even the node that was a target above is marked
  // dirty.
  runtime::PanelRouter alone(Database(), local);
  EXPECT_TRUE(alone.NodePushPlan({.NodeID = unknown})->MarkDirty);
}

TEST_P(PanelRouterTest, ANodeHasOneRuntimeUntilItIsChanged) {
  runtime::PanelRouter router(Database(), servers.RuntimeFor({}).value(), &transport);
  const std::int64_t node = addNode("online");
  const std::int64_t disabled = addNode("online", false);
  const auto first = router.RemoteFor(node).value();
  EXPECT_EQ(router.RuntimeFor(node).value(), first);
  // The two lookups differ on a disabled node: RuntimeFor refuses it, RemoteFor still hands out
  // its runtime.
  EXPECT_EQ(router.RuntimeFor(disabled).error().Text, "node node 2 is disabled");
  EXPECT_EQ(router.RemoteFor(disabled).value()->Name(), "node:node 2");

  // Changes the rows behind the router's back. Until InvalidateNode is called the old runtime is
  // returned, and that call leaves the other node's entry as it was, which is why the disabled one
  // is still refused until InvalidateNodes.
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET enable = ?, name = 'new'||id", true));
  EXPECT_EQ(router.RemoteFor(node).value(), first);
  router.InvalidateNode(node);
  EXPECT_EQ(router.RemoteFor(node).value()->Name(), fmt::format("node:new{}", node));
  EXPECT_FALSE(router.RuntimeFor(disabled));
  router.InvalidateNodes();
  EXPECT_TRUE(router.RuntimeFor(disabled));
}

TEST_P(PanelRouterTest, AppliesStoredInboundsToThePanelsOwnServers) {
  runtime::PanelRouter router(Database(), servers.RuntimeFor({}).value());
  const auto add = [&](const std::string& protocol, std::optional<std::int64_t> node = {}) {
    const Inbound inbound{.Enable = true,
                          .Protocol = protocol,
                          .Settings = {R"({"clients":[]})"},
                          .Tag = fmt::format("{}-{}", protocol, node.value_or(0)),
                          .NodeID = node};
    return db::Insert(Database(), inbound).value();
  };
  // Of the four ids one leads to a call: vless is no server of the panel's own, the mtproto
  // inbound lives on a node, and 99 has no row. The last three are passed over without a call.
  for (const std::int64_t id :
       {add("tuic"), add("vless"), add("mtproto", addNode("online")), std::int64_t(99)})
    router.ApplyLocalServer(id);
  EXPECT_THAT(servers.Calls(), testing::ElementsAre("local: UpdateInbound tuic-0"));
}

TEST_ON_BOTH_ENGINES(PanelRouterTest);

}  // namespace
