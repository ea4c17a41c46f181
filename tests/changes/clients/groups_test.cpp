/*
 * Tests how groups are renamed, joined and reset while other work holds locks on clients. The
 * first test takes such a lock, starts a rename on another thread and watches whether it has to
 * wait. The others look at names with a trailing blank and at names that a rename has given up.
 * Results are read back from the stored clients and groups.
 */
#include "changes/clients/groups.h"

#include <future>

#include <gmock/gmock.h>

#include "changes/changes_fixture.h"
#include "db/record.h"
#include "store/clients/groups.h"

namespace {

class GroupsTest : public test::ChangesTest {
 protected:
  std::future<Result<std::int64_t>> RenameMeanwhile() {
    return std::async(std::launch::async, [this] { return Changes().Groups.RenameGroup("old", "new"); });
  }
};

TEST_P(GroupsTest, AreRenamedWithAllMembersAndWaitForNobodyElse) {
  Client ann = Named("ann");
  ann.Group = "old";
  AddInbound({.Protocol = "vless"}, {ann, Named("bob"), Named("eve")});
  std::future<Result<std::int64_t>> renamed;
  {
    // Eve is in no group, so her lock must not hold up the rename. The time limit turns a needless
    // wait into a failed check: leaving the block frees the lock, and get() can return.
    const auto turn = Changes().ClientLocks.LockClients({"eve"});
    renamed = RenameMeanwhile();
    EXPECT_EQ(renamed.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  }
  EXPECT_EQ(renamed.get().value(), 1);

  ASSERT_TRUE(Changes().Groups.RenameGroup("new", "old"));
  {
    // Ann is a member, so the rename can't finish before this lock goes. Bob joins in the meantime
    // and must be renamed too: a member list read before the wait and not refreshed would give 1
    // instead of 2.
    const auto turn = Changes().ClientLocks.LockClients({"ann"});
    renamed = RenameMeanwhile();
    const auto joined =
        std::async(std::launch::async, [this] { return Changes().Groups.AddToGroup({"bob"}, "old"); });
    joined.wait();
  }
  EXPECT_EQ(renamed.get().value(), 2);
  EXPECT_THAT(store::EmailsByGroup(Database(), "new").value(), testing::ElementsAre("ann", "bob"));
}

TEST_P(GroupsTest, ABlankBehindTheNameMakesNoOtherGroup) {
  Client ann = Named("ann");
  ann.Group = "family ";
  Client bob = Named("bob");
  bob.Group = "family ";
  const auto web = AddInbound({.Protocol = "vless"}, {ann});  // with an entry that keeps the blank
  ASSERT_TRUE(Changes().Directory.Create({.Client = bob, .InboundIds = {web}}));
  EXPECT_EQ(StoredClient(web, "bob").Group, "family");
  // The blank is ignored in the name asked for as well, and ann is found although her entry still
  // has it.
  EXPECT_EQ(Changes().Groups.RenameGroup("family ", "friends").value(), 2);
  for (const char* email : {"ann", "bob"}) EXPECT_EQ(StoredClient(web, email).Group, "friends");
}

TEST_P(GroupsTest, AResetBringsNoGroupBackThatSomebodyHasRenamed) {
  ASSERT_TRUE(Changes().Groups.CreateGroup("old"));
  ASSERT_TRUE(Changes().Groups.RenameGroup("old", "new"));
  // The reset must report the missing name and not create it, or the CreateGroup below would meet
  // an existing group.
  EXPECT_TRUE(Changes().Groups.ResetGroupTraffic("old").error().Is(db::NotFound));
  EXPECT_TRUE(Changes().Groups.CreateGroup("old"));
  EXPECT_TRUE(Changes().Groups.ResetGroupTraffic("old"));
}

TEST_ON_BOTH_ENGINES(GroupsTest);

}  // namespace
