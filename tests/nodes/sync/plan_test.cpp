/*
 * Checks how the inbounds and clients that a node reports are taken into this panel's database. A
 * test merges one or more reports and then reads the tables by SQL, mostly as one text joined from
 * the rows. What one merge leaves behind steers the next: the stored inbounds, the tags last seen
 * on the node, the clock, and the dirty mark, which stands for changes made here that the node has
 * yet to get. So the order of Merge, MarkDirty and Clean within a test is part of what it checks.
 */
#include "nodes/sync/plan.h"

#include "nodes/sync/merge_fixture.h"
#include "nodes/sync/pairs.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/nodes/seen.h"

namespace {

using test::Reported;

class MergedInboundsTest : public test::MergeTest {};

TEST_P(MergedInboundsTest, KnowsTheCertificatesThatTheNodeShowsAndKeepsThemFromAnOlderOne) {
  Inbound there = Reported("web", 443, {});
  const auto stored = [&] {
    return Database().Query<std::string>("SELECT COALESCE(certificates, '') FROM inbounds").value().at(0);
  };
  for (const char* shown : {"", R"([{"sha256":"aa"}])", R"([{"sha256":"bb"}])"}) {
    there.Certificates.Text = shown;
    const auto merged = Merger->SetRemoteTraffic(*Far, {.Inbounds = {there}}, Pushed);
    EXPECT_TRUE(merged && merged->IsVisible) << "links tell of them";
    EXPECT_EQ(stored(), shown);
  }
  // A report without certificates says nothing about them, so the merge must keep the last ones it
  // was told of instead of clearing the column.
  there.Certificates.Text.clear();
  EXPECT_EQ(Merge({there}), "");
  EXPECT_EQ(stored(), R"([{"sha256":"bb"}])");
}

// The tag stays "web" while the port goes from 443 to 444 and back. If the first move happens at
// 1000, the address with port 443 is void with the period 0-1000. Once the port is back at 1001,
// that entry is void no longer, and the one for 444 is, with 1000-1001.
TEST_P(MergedInboundsTest, WhomTheNodeCutsOffByAnotherPortIsKnownUntilItTakesThatBack) {
  const auto cutOff = [&](std::int64_t port) {
    Inbound there = Reported("web", 443, {{"ann"}});
    there.Port = port;
    EXPECT_EQ(Merge({there}), "");
    return Column("SELECT told_since || '-' || told_until FROM earlier_inbounds WHERE is_void");
  };
  EXPECT_EQ(cutOff(443), "");
  const UnixMs moved = Now;
  EXPECT_EQ(cutOff(444), fmt::format("0-{}", moved));
  // The clock has to move on, or the period of port 444 would start and end at the same moment.
  ++Now;
  EXPECT_EQ(cutOff(443), fmt::format("{}-{}", moved, Now));
}

// Stored tags stay as they were first merged, whatever the node calls the inbound later. The
// node's "n<id>-web" is matched to "web" by its prefix, and "moved" by its port, 444, which just
// one stored inbound has.
TEST_P(MergedInboundsTest, FollowsInboundsWhoseTagHasChangedAndMixesUpNone) {
  const std::string prefixed = fmt::format("n{}-web", Far->Node().Id);
  EXPECT_EQ(Merge({Reported("tcp", 443, {{"ann"}}), Reported("web", 444, {{"bob"}})}), "");
  EXPECT_EQ(Merge({Reported("tcp", 443, {{"ann"}}), Reported("udp", 443, {{"eve"}}),
                   Reported(prefixed, 444, {{"bob"}})}),
            "");
  EXPECT_EQ(Column("SELECT tag FROM inbounds ORDER BY id"), "tcp web udp") << "two may share a port";
  EXPECT_EQ(Merge({Reported("tcp", 443, {{"ann"}}), Reported("udp", 443, {{"eve"}}),
                   Reported("moved", 444, {{"bob"}})}),
            "");
  EXPECT_EQ(Column("SELECT tag FROM inbounds ORDER BY id"), "tcp web udp");
  // Stored "tcp" and "udp" both have port 443 and neither tag is in this report, so "x" could be
  // either. The merge fails instead of picking one, and eve, whose inbound is missing from the
  // report, is still there afterwards.
  Inbound anew = Reported("x", 443, {{"ann"}});
  anew.Id = 9;
  EXPECT_EQ(Merge({anew, Reported("moved", 444, {{"bob"}})}),
            R"(setRemoteTraffic: inbound "x" has ambiguous compatible central aliases)");
  EXPECT_EQ(Column("SELECT email FROM clients ORDER BY email"), "ann bob eve");
}

TEST_P(MergedInboundsTest, ReportsThatMakeNoSenseDeleteNothing) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 5, 5}}), Reported("second", 444, {{"bob"}})}), "");
  // The dump is taken after the good merge, so the comparison at the end covers traffic and
  // clients as well as the inbounds.
  const auto stored = test::Dump(Database());
  Inbound broken = Reported("web", 443, {});
  broken.Settings.Text = "[";
  Inbound wrong = Reported("second", 99'999, {});
  // A missing tag fails the whole report. Settings that are no JSON and a port above 65535 are no
  // error of the merge, but they must not overwrite or delete what is stored either.
  EXPECT_EQ(Merge({Reported("", 443, {})}), "the node reports an inbound without a tag");
  EXPECT_EQ(Merge({broken, wrong}), "");
  EXPECT_EQ(test::Dump(Database()), stored);
}

// The list of clients in the settings is empty in each case, and the traffic rows decide what that
// means. Rows with a SubId show that the node still has the clients attached, so they are kept
// here and the node is marked dirty to get them again. Otherwise the empty list is believed and
// they leave the inbound.
TEST_P(MergedInboundsTest, AnEmptyListOfClientsIsAFaultOfTheNodeOnlyIfTheyAreStillAttachedThere) {
  const std::vector<Inbound> known{Reported("web", 443, {{"ann", 5, 5}, {"bob"}})};
  struct Case {
    const char* Name;
    const char* SubId;  // in their traffic rows; null: there are none
    bool IsFault;
  };
  const Case cases[] = {
      {"lost", "s1", true}, {"taken off the inbound", "", false}, {"deleted", nullptr, false}};
  for (const auto& [name, subId, isFault] : cases) {
    EXPECT_EQ(Merge(known), "") << name;
    // The case before may have left the node dirty, and then the check at the end of the loop
    // would prove nothing about this one.
    Clean();
    Inbound empty = known[0];
    // Just the settings are exchanged. The traffic rows are still those of ann and bob, which
    // makes the report contradict itself.
    empty.Settings = Reported("web", 443, {}).Settings;
    for (ClientTraffic& row : empty.ClientStats) row.SubId = subId ? subId : "";
    if (!subId) empty.ClientStats.clear();
    EXPECT_EQ(Merge({empty}), "") << name;
    EXPECT_EQ(
        Column("SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id ORDER BY email"),
        isFault ? "ann bob" : "")
        << name;
    EXPECT_EQ(IsDirty(), isFault) << name << ": the node gets its clients back";
  }
}

TEST_P(MergedInboundsTest, AnInboundThatTheNodeRefusesHoldsBackNoOther) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}}), Reported("refused", 444, {{"bob"}})}), "");
  MarkDirty();
  // Describes a push that brought the node up to this dirty mark except for inbound 2, which is
  // "refused", the second one merged.
  Pushed = {.Reconciled = nodes::Reconciled{.Pending = {2}},
            .DirtyAt = store::GetNodeSyncState(Database(), Far->Node().Id)->DirtyAt};
  // The node's word counts for "web", which was pushed, so eve is taken over. For the pending
  // inbound it doesn't: "old" is what the node was left with, and bob stays.
  const std::vector<Inbound> report{Reported("web", 443, {{"ann"}, {"eve"}}),
                                    Reported("refused", 444, {{"old"}})};
  EXPECT_EQ(Merge(report), "");
  EXPECT_EQ(Column("SELECT email FROM clients ORDER BY email"), "ann bob eve");
  MarkDirty();  // another change, which the node has yet to get
  // Pushed still carries the earlier DirtyAt, so it no longer covers the latest change. A client
  // added on the node, "late", must get through all the same.
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}, {"eve"}, {"late"}}), Reported("refused", 444, {{"bob"}})}),
            "");
  EXPECT_EQ(Column("SELECT email FROM clients ORDER BY email"), "ann bob eve late");
}

// A plan is made before the write that carries it out, so another node's merge can come in
// between. IsCurrent tells, within the write, whether what the plan was based on still holds.
TEST_P(MergedInboundsTest, TwoNodesThatAreTakenOverAtOnceMixUpNoClients) {
  const auto second = AddNode("second");
  const nodes::MergeContext context{.NodeId = second->Node().Id,
                                    .Now = Now,
                                    .Corrected = {},
                                    .Tombstones = *Tombstones,
                                    .WarnOnce = [](const std::string&) {}};
  const runtime::TrafficSnapshot report{.Inbounds = {Reported("far", 444, {{"ann"}})}};
  const auto plan = nodes::PlanMerge(Database(), context, report).value();
  const auto isCurrent = [&] {
    bool isCurrent = false;
    EXPECT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      isCurrent = TRY(nodes::IsCurrent(write, plan));
      return {};
    }));
    return isCurrent;
  };
  // This comes first to show that the later false is due to the other node's merge and not to the
  // plan as such.
  EXPECT_TRUE(isCurrent());
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}})}), "");
  EXPECT_FALSE(isCurrent()) << "each node has an ann of its own";
}

TEST_P(MergedInboundsTest, ANodeThatHasLostEverythingGetsItBack) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}})}), "");
  // An empty report isn't read as the deletion of each inbound. The rows stay, the node is marked
  // dirty so that it gets them again, and the tags seen on it are forgotten.
  EXPECT_EQ(Merge({}), "");
  EXPECT_TRUE(IsDirty());
  EXPECT_EQ(Column("SELECT tag FROM inbounds"), "web");
  EXPECT_EQ(Column("SELECT tag FROM node_seen_inbounds"), "") << "what it hasn't got back yet isn't deleted";
}

TEST_P(MergedInboundsTest, AnInboundThatWasDeletedHereStaysSoAlthoughTheNodeHasKeptIt) {
  const std::vector<Inbound> report{Reported("web", 443, {}), Reported("next", 444, {})};
  EXPECT_EQ(Merge(report), "");
  // Deletes the row directly, so the dirty mark checked below can come from the merge alone. The
  // first report is what lets the merge tell a deleted "web" from a new one.
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds WHERE tag = 'web'"));
  EXPECT_EQ(Merge(report), "");
  EXPECT_EQ(Column("SELECT tag FROM inbounds"), "next");
  EXPECT_TRUE(IsDirty()) << "the node is to delete it again";
}

TEST_P(MergedInboundsTest, ANewInboundIsItselfUnderTheTagThatTheNodeGaveIt) {
  // The row is written without a merge, so nothing records yet what the node calls it. "web-2"
  // must be matched to it by what else they share, such as port 443, and add no second row.
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Enable = true,
                                             .Port = 443,
                                             .Protocol = "vless",
                                             .Settings = {"{}"},
                                             .Tag = "web",
                                             .NodeID = Far->Node().Id}));
  EXPECT_EQ(Merge({Reported("web-2", 443, {{"ann"}})}), "");
  EXPECT_EQ(Column("SELECT tag FROM inbounds"), "web");
}

TEST_P(MergedInboundsTest, AnInboundThatWasMovedOnTheNodeStaysItselfWhateverIsPendingHere) {
  EXPECT_EQ(Merge({Reported("in-1-tcp", 1, {{"ann"}})}), "");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET remark = 'here', total = 5"));
  MarkDirty();
  Inbound moved = Reported("in-2-tcp", 2, {{"ann"}});
  // Tag and port have both changed, so the id is what ties this report to the stored inbound.
  moved.Id = 1;
  moved.Remark = "there";
  EXPECT_EQ(Merge({moved}), "");
  // While dirty, each side keeps its own change: the port 2 comes from the node, the remark and
  // the total of 5 from here. After Clean the node's remark and its total of 0 win, but the tag
  // here stays.
  EXPECT_EQ(Column("SELECT tag || port || remark || total FROM inbounds"), "in-1-tcp2here5");
  Clean();
  EXPECT_EQ(Merge({moved}), "");
  EXPECT_EQ(Column("SELECT tag || port || remark || total FROM inbounds"), "in-1-tcp2there0");
  EXPECT_EQ(Column("SELECT tag || ' ' || tag_here FROM node_seen_inbounds"), "in-2-tcp in-1-tcp")
      << "or a push would change it back";
}

TEST_P(MergedInboundsTest, FollowsWhatTheNodeHasChangedAndOlderNodesChangeNothingThatTheyDoNotKnow) {
  // The WHERE clause makes this find a row only if both flags were taken over, so they need no
  // columns of their own.
  const auto stored = [&] {
    return Column(
        "SELECT remark || ' ' || share_addr_strategy || ' ' || share_addr || ' ' || traffic_reset FROM "
        "inbounds "
        "WHERE exclude_from_sub AND disable_flow");
  };
  Inbound there = Reported("web", 443, {});
  EXPECT_EQ(Merge({there}), "");
  there.Remark = "there";
  there.ExcludeFromSub = there.DisableFlow = true;
  there.ShareAddrStrategy = "custom";
  there.ShareAddr = "example.com";
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET traffic_reset = 'daily'"));
  MarkDirty();
  EXPECT_EQ(Merge({there}), "");
  EXPECT_EQ(stored(), "there custom example.com daily") << "each side has changed something else";

  Clean();
  // The keys name the fields that the node knows. With just "remark" given, the others keep their
  // stored values. An empty set sets no such limit, as the last step shows by changing
  // traffic_reset.
  const auto mergeWith = [&](const std::set<std::string, std::less<>>& keys) {
    EXPECT_TRUE(Merger->SetRemoteTraffic(*Far, {.Inbounds = {there}, .InboundKeys = keys}, Pushed));
    return stored();
  };
  there.Remark = "older";
  EXPECT_EQ(mergeWith({"remark"}), "older custom example.com daily");
  // The second round makes sure that the first hasn't recorded anything that would let the node's
  // old value pass for a change.
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(mergeWith({}), "older custom example.com daily") << "after its update, it has yet to get it";
  // Once the node has reported "daily" itself, its "never" is a change made there and is followed.
  there.TrafficReset = "daily";
  EXPECT_EQ(mergeWith({}), "older custom example.com daily");
  there.TrafficReset = "never";
  EXPECT_EQ(mergeWith({}), "older custom example.com never");
}

TEST_P(MergedInboundsTest, PagesAndSubscriptionsShowAtOnceWhatTheNodesOperatorHasChanged) {
  Inbound there = Reported("web", 443, {});
  EXPECT_EQ(Merge({there}), "");
  // Each call is a merge of its own, so asking changes the state. That is why the same report is
  // visible once and no longer the second time.
  const auto isShown = [&] {
    return Merger->SetRemoteTraffic(*Far, {.Inbounds = {there}}, Pushed).value().IsVisible;
  };
  EXPECT_FALSE(isShown());
  there.ExcludeFromSub = true;
  EXPECT_TRUE(isShown());
  EXPECT_FALSE(isShown());
}

TEST_P(MergedInboundsTest, ANewTagReachesTheNodeUnlessThatHasChangedItsOwnToo) {
  struct Case {
    const char* There;
    const char* After;
  };
  for (const auto& [there, after] : {Case{"web", "ours"}, Case{"theirs", "theirs"}}) {
    EXPECT_EQ(Merge({Reported("web", 443, {})}), "");
    ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = 'ours'"));
    MarkDirty();
    // The second merge runs on what the first one recorded, and the tag to be pushed must still be
    // the same.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Merge({Reported(there, 443, {})}), "");
    const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
    const auto seen = store::SeenInbounds(Database(), Far->Node().Id).value();
    EXPECT_EQ(nodes::WantedTag(Far->Node().Id, seen, {.Id = id, .Tag = "ours"}, there), after);
    Clean();
    // Both tables must be emptied, or the next case would find "web" as seen on the node but
    // deleted here.
    for (const char* table : {"inbounds", "node_seen_inbounds"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table)));
  }
}

// Far reports "web" directly, and the node above reports it again with Far as its origin. Of the
// latter's counters just those of its own inbound count: bob ends at 5000/0, while ann stays at
// 5/0 although her figure there rises to 5000 as well.
TEST_P(MergedInboundsTest, WhatIsReachedByTwoWaysIsTakenOverAndChargedOnce) {
  const auto above = AddNode("above");
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 5, 0}})}), "");
  // The other node leads this one, too.
  Inbound below = Reported("web", 443, {{"ann", 5, 0}});
  below.OriginNodeGuid = "far-guid";
  const auto report = [&](std::int64_t up) {
    below.ClientStats.front().Up = up;
    return std::vector{below, Reported("own", 444, {{"bob", up, 0}})};
  };
  for (const std::int64_t up : {5, 500, 5000}) EXPECT_EQ(Merge(*above, report(up)), "");
  EXPECT_EQ(Column("SELECT tag FROM inbounds ORDER BY tag"), "own web");
  EXPECT_EQ(Row("ann") + " " + Row("bob"), "5/0 5000/0");
  EXPECT_FALSE(IsDirty());
}

TEST_ON_BOTH_ENGINES(MergedInboundsTest);

}  // namespace
