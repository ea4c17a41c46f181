/*
 * Covers what is kept for a node until it can be told: the dirty mark on its row, the question
 * whether a change has to wait for it, and the queue of traffic resets. Marks and resets share one
 * rule. The sender notes what it read before delivery and clears just that, so whatever is marked
 * or queued in the meantime survives.
 */
#include "store/nodes/pending.h"

#include "model/node.h"
#include "store/clients_fixture.h"

namespace {

using Ids = std::vector<std::int64_t>;
using Emails = std::unordered_set<std::string>;

class PendingTest : public test::ClientsTest {
 protected:
  // Sorts the ids, so that the tests do not depend on the order in which the queue names the
  // nodes.
  Ids Queue(const std::function<Result<Ids>(store::Write&)>& queue) {
    Ids nodes = Writer().Run(queue).value();
    std::ranges::sort(nodes);
    return nodes;
  }
};

TEST_P(PendingTest, ANodeLearnsThatItsInboundsChanged) {
  const std::int64_t node = db::Insert(Database(), Node{.Name = "n"}).value();
  const auto dirty = [&] { return Column("SELECT config_dirty_at FROM nodes WHERE config_dirty"); };
  // No node, id 0 and an id that has no row are accepted without an error and mark nothing.
  for (const std::optional<std::int64_t> nobody : {std::optional<std::int64_t>(), {0}, {node + 1}})
    EXPECT_EQ(Write([&](store::Write& write) { return store::MarkNodeDirty(write, nobody); }), "");
  EXPECT_EQ(dirty(), "");
  EXPECT_EQ(Write([&](store::Write& write) { return store::MarkNodeDirty(write, node); }), "");
  EXPECT_EQ(dirty(), std::to_string(Now));
  // The clock stands still between the two marks, so the second has to move past the stored time:
  // Now becomes Now + 1.
  EXPECT_EQ(Write([&](store::Write& write) { return store::MarkNodeDirty(write, node); }), "");
  EXPECT_EQ(dirty(), std::to_string(Now + 1)) << "or a delivery of the first change would clear the mark";
}

TEST_P(PendingTest, AMarkOutlastsThePushOfAnEarlierChange) {
  const std::int64_t node = db::Insert(Database(), Node{.Name = "n"}).value();
  const auto state = [&] { return store::GetNodeSyncState(Database(), node).value(); };
  const auto mark = [&](store::Write& write) { return store::MarkNodeDirty(write, node); };
  EXPECT_EQ(Write(mark), "");
  // The time a push would have read before it started. The mark that follows gets pushed + 1, so
  // clearing with pushed must leave the node dirty.
  const UnixMs pushed = state().DirtyAt;
  EXPECT_EQ(Write(mark), "");
  EXPECT_EQ(Write([&](store::Write& write) { return store::ClearNodeDirty(write, node, pushed); }), "");
  EXPECT_TRUE(state().Dirty);
  EXPECT_EQ(Write([&](store::Write& write) { return store::ClearNodeDirty(write, node, pushed + 1); }), "");
  EXPECT_FALSE(state().Dirty);
}

TEST_P(PendingTest, ChangesWaitForANodeThatIsNotThere) {
  // Gives each node one inbound with one client, so that a client's email stands for the state of
  // his node.
  const auto add = [&](std::int64_t inbound, const char* email, const Node& node) {
    const std::int64_t id = db::Insert(Database(), node).value();
    AddInbound(inbound, "vless", fmt::format(R"([{{"email": "{}"}}])", email), "", id);
  };
  AddInbound(1, "vless", R"([{"email": "here"}])");
  add(2, "online", {.Name = "a", .Status = "online"});
  add(3, "unknown", {.Name = "b"});
  // Disabled outweighs the status: this node counts as pending although it was last seen online.
  add(4, "disabled", {.Name = "c", .Enable = false, .Status = "online"});
  for (const char* email : {"here", "online", "nobody", " "})
    EXPECT_FALSE(store::HasPendingNode(Database(), email, {})) << email;
  for (const char* email : {"unknown", "disabled"})
    EXPECT_TRUE(store::HasPendingNode(Database(), email, {})) << email;
  // Inbound 1 belongs to no node, 2 to one that is online, and 99 does not exist; none of them has
  // anything to wait for.
  EXPECT_FALSE(store::AnyNodePending(Database(), {1, 2, 99}, {}));
  EXPECT_TRUE(store::AnyNodePending(Database(), {1, 4}, {}));

  // The caller can name nodes that it knows to be away. Node "a" is still online in its row, yet
  // its client and its inbound now count as pending.
  const store::NodeIds away = Database().Query<std::int64_t>("SELECT id FROM nodes WHERE name = 'a'").value();
  EXPECT_FALSE(store::HasPendingNode(Database(), "here", away));
  EXPECT_TRUE(store::HasPendingNode(Database(), "online", away));
  EXPECT_TRUE(store::AnyNodePending(Database(), {1, 2}, away));
}

TEST_P(PendingTest, ResetsAreQueuedForEveryNodeOfAClient) {
  AddInbound(1, "vless", R"([{"email": "a"}, {"email": "b"}])", "", 4);
  AddInbound(2, "vless", R"([{"email": "a"}])", "", 4);
  AddInbound(3, "vless", R"([{"email": "a"}])", "", 5);
  AddInbound(6, "vless", R"([{"email": "c"}])");
  // Of these names only "a" leads to nodes: "c" is on an inbound without one, "x" is unknown and
  // "" is no client.
  EXPECT_EQ(Queue([](store::Write& write) {
              return store::QueueNodeResets(write, {"a", "", "c", "x"});
            }),
            (Ids{4, 5}));
  EXPECT_EQ(Queue([](store::Write& write) { return store::QueueNodeResets(write, {}); }), Ids());
  const auto waiting = [&](std::int64_t node) {
    Emails emails;
    for (const NodePendingReset& reset : store::PendingNodeResets(Database(), node).Take())
      emails.insert(reset.Email);
    return emails;
  };
  EXPECT_EQ(waiting(4), Emails{"a"});
  const auto delivered = store::PendingNodeResets(Database(), 4).value();
  // Client "a" has two inbounds on node 4 but is reset there once.
  ASSERT_EQ(delivered.size(), 1U);

  // Queued again while it is delivered, in the same moment of the clock.
  EXPECT_EQ(Queue(store::QueueAllNodeResets), (Ids{4, 5}));
  const auto remove = [&](const std::vector<NodePendingReset>& resets) {
    return Write([&](store::Write& write) { return store::RemoveNodeResets(write, resets); });
  };
  // Queueing again has kept the row's id, so removal cannot go by id alone; it has to notice that
  // the row has changed since it was delivered. Otherwise the second reset of "a" would be lost.
  EXPECT_EQ(remove(delivered), "");
  EXPECT_EQ(waiting(4), (Emails{"a", "b"}));
  EXPECT_EQ(store::PendingNodeResets(Database(), 4)->at(0).Id, delivered[0].Id);
  EXPECT_EQ(remove(store::PendingNodeResets(Database(), 4).value()), "");
  EXPECT_EQ(waiting(4), Emails());
  // Removing what node 4 was sent leaves the reset that the same client has waiting on node 5.
  EXPECT_EQ(waiting(5), Emails{"a"});
}

TEST_ON_BOTH_ENGINES(PendingTest);

}  // namespace
