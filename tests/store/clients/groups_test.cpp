/*
 * Checks that creating, renaming, deleting, joining and leaving groups keeps three places in step:
 * the groups themselves, the clients that name them, and the client entries in the settings of the
 * inbounds. Each change runs as one write, after which List shows the groups with their sums and
 * Clients shows an inbound's entries. A group may exist just because clients name it, and such a
 * group vanishes with its last member.
 */
#include "store/clients/groups.h"

#include "model/clients/dates.h"
#include "store/groups_fixture.h"
#include "store/inbounds/rows.h"

namespace {

class GroupsTest : public test::GroupMembersTest {
 protected:
  // Returns the entries; in place of the date of a decision that concerns the group alone, they say "now".
  std::string Clients(std::int64_t inbound) {
    json::value clients = ParseJson(store::GetInbound(Database(), inbound)->Settings.Text)->at("clients");
    for (json::value& entry : clients.get_array()) {
      json::object& client = entry.get_object();
      const ValueDates dates = DatesOf(client);
      // Entries whose group was not decided now keep their dates, as do those whose email is just
      // as new, since there the change was not about the group alone.
      if (dates.Of("group") < Now || dates.Of("email") >= Now) continue;
      client.erase("dates");
      client["updated_at"] = "now";
    }
    return SortedJson(clients);
  }
  // Gives the number as text, or the error, so that one comparison covers both.
  std::string Count(const std::function<Result<std::int64_t>(store::Write&)>& body) {
    const auto count = Writer().Run(body);
    return count ? std::to_string(*count) : count.error().Text;
  }
  // A change marks the node with the current time, so an older mark does not count.
  bool NodeIsDirty() { return Column("SELECT config_dirty_at FROM nodes") == std::to_string(Now); }
};

TEST_P(GroupsTest, AreCreatedOnce) {
  const auto create = [&](const char* name) {
    return Write([&](store::Write& write) { return store::CreateGroup(write, name); });
  };
  EXPECT_EQ(create(" Alpha "), "");
  EXPECT_EQ(create("Alpha"), "group already exists\n");
  EXPECT_EQ(create("g"), "");  // so far only clients named it
  EXPECT_EQ(create(" "), "group name is required\n");
  EXPECT_EQ(create("beta"), "");
  EXPECT_EQ(List(), "Alpha 0 0 0;beta 0 0 0;g 2 130 70;");
}

TEST_P(GroupsTest, ANewNameReachesEveryInbound) {
  // The same name changes nobody, so the node must not be marked either.
  EXPECT_EQ(Count([](store::Write& write) { return store::RenameGroup(write, "g", "g"); }), "0");
  EXPECT_FALSE(NodeIsDirty());
  WriteDespiteFaults([](store::Write& write) -> Result<void> {
    // When a statement fails, TRY returns before the comparison, so the 2 is checked only in runs
    // where the rename succeeds.
    EXPECT_EQ(TRY(store::RenameGroup(write, " g ", "G")), 2);
    return {};
  });
  EXPECT_EQ(List(), "G 2 130 70;");
  EXPECT_EQ(store::EmailsByGroup(Database(), " G"), (std::vector<std::string>{"a", "b"}));
  // The group changes in each entry that has one, while c and the unknown member "x" of a stay as
  // they were.
  EXPECT_EQ(Clients(1), R"([{"email":"a","group":"G","updated_at":"now","x":1},)"
                        R"({"email":"b","group":"G","updated_at":"now"},{"email":"c"}])");
  EXPECT_EQ(Clients(2), R"([{"email":"a","group":"G","updated_at":"now"}])");
  EXPECT_TRUE(NodeIsDirty());

  for (const char* name : {"G", "h"})
    EXPECT_EQ(Write([&](store::Write& write) { return store::CreateGroup(write, name); }), "");
  EXPECT_EQ(Count([](store::Write& write) { return store::RenameGroup(write, "G", "h"); }),
            "group already exists\n");
  // The refused rename must not have merged the members into h.
  EXPECT_EQ(store::EmailsByGroup(Database(), "G")->size(), 2U);
  EXPECT_EQ(Count([](store::Write& write) { return store::RenameGroup(write, "gone", "new"); }),
            "group not found\n");
  EXPECT_EQ(Count([](store::Write& write) { return store::RenameGroup(write, "", "h"); }),
            "old group name is required\n");
  EXPECT_EQ(Count([](store::Write& write) { return store::RenameGroup(write, "h", " "); }),
            "new group name is required\n");
}

TEST_P(GroupsTest, ADeletedGroupLeavesItsMembers) {
  // Gives g a row of its own beside the clients that name it. Both have to go, or List would still
  // show g.
  EXPECT_EQ(Write([](store::Write& write) { return store::CreateGroup(write, "g"); }), "");
  EXPECT_EQ(Count([](store::Write& write) { return store::DeleteGroup(write, "g"); }), "2");
  EXPECT_EQ(List(), "");
  EXPECT_EQ(Clients(1),
            R"([{"email":"a","updated_at":"now","x":1},{"email":"b","updated_at":"now"},{"email":"c"}])");
  // Deleting a group that is not there counts 0 members, while renaming one is an error.
  EXPECT_EQ(Count([](store::Write& write) { return store::DeleteGroup(write, "g"); }), "0");
}

TEST_P(GroupsTest, ClientsJoinAndLeave) {
  const auto add = [&](const std::vector<std::string>& emails, const char* group) {
    return Count([&](store::Write& write) { return store::AddToGroup(write, emails, group); });
  };
  const std::string untouched = Clients(2);
  WriteDespiteFaults([](store::Write& write) -> Result<void> {
    // There is no client x, so two of the three emails count, and the name is trimmed.
    EXPECT_EQ(TRY(store::AddToGroup(write, {"a", "c", "x"}, " new ")), 2);
    return {};
  });
  // The sums move with the member: g had 130 and 70, a takes 100 and 50 along, and 30 and 20
  // remain for b.
  EXPECT_EQ(List(), "g 1 30 20;new 2 100 50;");
  EXPECT_EQ(Clients(3), R"([{"email":"c","group":"new","updated_at":"now"}])");
  EXPECT_EQ(add({"a"}, "new"), "0");
  // A group is created even if none of the emails is known, but not for an empty list, as the next
  // line shows.
  EXPECT_EQ(add({"x"}, "empty"), "0");
  EXPECT_EQ(add({}, "nothing"), "0");
  EXPECT_EQ(List(), "empty 0 0 0;g 1 30 20;new 2 100 50;");
  // c is named twice and counted once. Afterwards g is gone, since only b still named it, while
  // the groups made by joining remain.
  EXPECT_EQ(Count([](store::Write& write) {
              return store::RemoveFromGroup(write, {"a", "b", "c", "c"});
            }),
            "3");
  EXPECT_EQ(List(), "empty 0 0 0;new 0 0 0;");
  EXPECT_EQ(Clients(3), R"([{"email":"c","updated_at":"now"}])");
}

TEST_ON_BOTH_ENGINES(GroupsTest);

}  // namespace
