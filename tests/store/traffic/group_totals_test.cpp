/*
 * Checks that a group's figures are the sum of its members' counters less a baseline kept in
 * client_groups. A reset raises the baseline to the current sum; whatever removes, restores or
 * zeroes counters has to move it by as much, so that the figures stay. List() gives each group's
 * name, number of members, up and down.
 */
#include "store/traffic/group_totals.h"

#include "db/expressions.h"
#include "store/clients/deletion.h"
#include "store/clients/groups.h"
#include "store/directory/rows.h"
#include "store/groups_fixture.h"
#include "store/nodes/reports.h"
#include "store/traffic/lifecycle.h"
#include "store/traffic/rows.h"

namespace {

class GroupTotalsTest : public test::GroupMembersTest {};

// The reset sets the baselines to 130 and 70. Two members with 5 more each give 140 - 130 = 10 up,
// while 0 - 70 down is below zero and shows as 0.
TEST_P(GroupTotalsTest, CountWhatMembersUsedSinceTheLastReset) {
  EXPECT_EQ(List(), "g 2 130 70;");
  EXPECT_EQ(Write([](store::Write& write) { return store::ResetGroupTraffic(write, " g "); }), "");
  EXPECT_EQ(List(), "g 2 0 0;");
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = up + 5, down = 0"));
  EXPECT_EQ(List(), "g 2 10 0;");
  EXPECT_EQ(Write([](store::Write& write) { return store::ResetGroupTraffic(write, ""); }),
            "group name is required\n");
}

TEST_P(GroupTotalsTest, FiguresStayWhenTrafficGoesOrComes) {
  EXPECT_EQ(Write([](store::Write& write) -> Result<void> {
              TRY(store::AdjustGroupBaselinesForRemovedTraffic(write, {"a", "c", "x"}));
              TRY(write.Execute("DELETE FROM client_traffics WHERE email = 'a'"));
              return {};
            }),
            "");
  EXPECT_EQ(List(), "g 2 130 70;");
  // The 100 of a are gone from the sum, so the baseline goes from 0 to -100: the 30 that b has
  // left still give 30 + 100 = 130.
  EXPECT_EQ(Column("SELECT reset_up FROM client_groups"), "-100");
  EXPECT_EQ(Write([](store::Write& write) -> Result<void> {
              TRY(write.Execute("UPDATE client_traffics SET up = 1000, down = 1000"));
              return store::AdjustGroupBaselinesForRestoredTraffic(write, {"b"});
            }),
            "");
  // The restored 1000 of b are added to the baselines, which become 900 and 950. What remains, 100
  // and 50, is the share of the deleted a.
  EXPECT_EQ(List(), "g 2 100 50;");
}

TEST_P(GroupTotalsTest, StayWhenAMemberRenewsOrComesBack) {
  EXPECT_EQ(Write([](store::Write& write) {
              return store::TakeReportedRenewals(write, {{.Email = "a", .Up = 5, .Down = 1}});
            }),
            "");
  EXPECT_EQ(List(), "g 2 135 71;") << "the node has also reported what she has used since";
  EXPECT_EQ(Write([](store::Write& write) { return store::ZeroRenewedClients(write, {"a"}); }), "");
  EXPECT_EQ(List(), "g 2 135 71;");
  const Inbound exported{.Id = 1, .ClientStats = {{.Email = "b", .Up = 7}}};
  // The client b is deleted and comes back twice, first without counters and then with 7 up from
  // the imported inbound. Neither may change the group's figures.
  for (const Inbound& inbound : {Inbound{.Id = 1}, exported}) {
    const ClientRecord b = store::GetRecordByEmail(Database(), "b").value();
    EXPECT_EQ(Write([&](store::Write& write) {
                return store::DeleteClientRecords(write, {b}, store::TrafficData::Kept);
              }),
              "");
    EXPECT_EQ(List(), "g 1 135 71;");
    EXPECT_EQ(Write([&](store::Write& write) -> Result<void> {
                TRY(store::AddClientStatsOfInbound(write, inbound, {ToClient(b)}));
                return store::InsertClientRecord(write, b);
              }),
              "");
    EXPECT_EQ(List(), "g 2 135 71;") << inbound.ClientStats.size() << " imported rows";
  }
}

// When a leaves, her 100 must leave the baseline of 130 too. Then b has 35 - 30 = 5; against the
// full 130 his new traffic would stay hidden at 0.
TEST_P(GroupTotalsTest, AMemberThatLeavesHidesNothingOfTheOthers) {
  EXPECT_EQ(Write([](store::Write& write) { return store::ResetGroupTraffic(write, "g"); }), "");
  EXPECT_EQ(Write([](store::Write& write) -> Result<void> {
              TRY(store::AddToGroup(write, {"a"}, "other"));
              return {};
            }),
            "");
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = up + 5 WHERE email = 'b'"));
  // The first 8 characters are the entry of g; the group "other" comes after it.
  EXPECT_EQ(List().substr(0, 8), "g 1 5 0;");
}

TEST_P(GroupTotalsTest, SurviveTheLargestCounters) {
  ASSERT_TRUE(
      Database().Execute("UPDATE client_traffics SET up = ?, down = ?", db::LargestCounter, 5'000'000'000));
  const auto figures = [&] {
    const store::GroupSummary group = store::ListGroups(Database()).value().at(0);
    return std::vector{group.Up, group.Down, group.TrafficUsed};
  };
  // Two of the largest counters are cut off at the limit instead of overflowing, and so is the sum
  // of up and down. The smaller figure stays exact: 2 * 5'000'000'000.
  EXPECT_EQ(figures(), (std::vector{db::LargestCounter, 10'000'000'000, db::LargestCounter}));
  for (const char* email : {"a", "b"})
    EXPECT_EQ(Write([&](store::Write& write) { return store::DelClientStats(write, {email}); }), "");
  // With both rows deleted the figures come from the baselines alone, which have to hold them at
  // the same limit.
  EXPECT_EQ(figures(), (std::vector{db::LargestCounter, 10'000'000'000, db::LargestCounter}));
}

TEST_ON_BOTH_ENGINES(GroupTotalsTest);

}  // namespace
