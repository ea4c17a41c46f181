#include "runtime/panel_router.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "support/recording_runtime.h"
#include "support/store_fixture.h"

namespace {

class PanelRouterTest : public test::StoreTest {
 protected:
  std::int64_t addNode(const std::string& status, bool enable = true) {
    const std::string name = fmt::format("node {}", ++nodes);
    return db::Insert(Database(), Node{.Name = name, .Enable = enable, .Status = status}).value();
  }

  test::RecordingRouter servers;
  int nodes = 0;
};

TEST_P(PanelRouterTest, PlansWhereAChangeGoes) {
  const auto local = servers.RuntimeFor({}).value();
  int made = 0;
  runtime::PanelRouter router(Database(), local, [&](const Node& node) {
    ++made;
    return servers.RuntimeFor(node.Id);
  });
  const auto plan = [&](std::optional<std::int64_t> node) {
    const auto answer = router.NodePushPlan({.NodeID = node});
    if (!answer) return answer.error().Text;
    return (answer->Target ? answer->Target->Name() : "nobody") + (answer->MarkDirty ? ", later" : "");
  };
  EXPECT_EQ(plan({}), "local");
  const std::int64_t unknown = addNode("unknown");
  EXPECT_EQ(plan(unknown), fmt::format("node {}", unknown));
  EXPECT_EQ(plan(unknown), fmt::format("node {}", unknown));
  EXPECT_EQ(made, 1);
  EXPECT_EQ(plan(addNode("offline")), "nobody, later");
  const std::int64_t disabled = addNode("online", false);
  EXPECT_EQ(plan(disabled), "nobody, later");
  EXPECT_EQ(plan(99), "record not found");

  EXPECT_EQ(router.RuntimeFor(disabled).error().Text, fmt::format("node node {} is disabled", nodes));
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET enable = ? WHERE id = ?", true, disabled));
  EXPECT_TRUE(router.RuntimeFor(disabled));
  router.InvalidateNode(unknown);
  EXPECT_EQ(plan(unknown), fmt::format("node {}", unknown));
  EXPECT_EQ(made, 3);

  runtime::PanelRouter alone(Database(), local);
  EXPECT_TRUE(alone.NodePushPlan({.NodeID = unknown})->MarkDirty);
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
  for (const std::int64_t id :
       {add("tuic"), add("vless"), add("mtproto", addNode("online")), std::int64_t(99)})
    router.ApplyLocalServer(id);
  EXPECT_THAT(servers.Calls(), testing::ElementsAre("local: UpdateInbound tuic-0"));
}

TEST_ON_BOTH_ENGINES(PanelRouterTest);

}  // namespace
