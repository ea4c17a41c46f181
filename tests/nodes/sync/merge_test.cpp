/*
 * Feeds a node's reports to the merger one after another and checks what the panel's tables hold
 * afterwards: inbounds, clients, what they have used, and whether the node still has to hear of
 * something. A report counts by its difference from the one before, so the order of merges within
 * a test matters, and the first one mostly just sets the scene. Changes of this panel come in
 * between, through the fixture or by plain SQL. Where the moment between reading and writing
 * matters, the tests call PlanMerge and IsCurrent themselves instead of Merge.
 */
#include "nodes/sync/merge.h"

#include "nodes/sync/merge_fixture.h"
#include "store/clients/deletion.h"
#include "store/nodes/data_id.h"
#include "store/nodes/rows.h"
#include "store/traffic/group_totals.h"
#include "support/agreement.h"

namespace {

using test::MergeTest;
using test::Reported;
using test::There;
using testing::IsEmpty;

// Returns an inbound on which the clients have these values of the member.
Inbound reportedWith(const char* key, const std::map<std::string, json::value>& values,
                     UnixMs changedAt = 0) {
  // The clients come from the same map as the values, so the lookup by email below can't fail.
  // Only the entries get the value: the traffic rows keep what Reported has put there, which for
  // subId is the email.
  std::vector<test::There> clients;
  for (const auto& [email, value] : values) clients.push_back({.Email = email, .ChangedAt = changedAt});
  Inbound web = Reported("web", 443, clients);
  auto settings = SettingsDocument::Parse(web.Settings.Text).value();
  settings.ChangeClients([&](json::object& entry) {
    entry[key] = values.at(std::string(EmailOf(entry)));
    return true;
  });
  web.Settings.Text = settings.Text();
  return web;
}

TEST_P(MergeTest, TakesOverANodesInboundsAndThenChargesWhatItsClientsUse) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 100, 50}}), Reported("empty", 444, {})}), "");
  EXPECT_EQ(Column("SELECT tag FROM inbounds ORDER BY tag"), "empty web");
  EXPECT_EQ(Row("ann"), "100/50") << "the clients of a new inbound bring what they have used";
  ExpectRest({Reported("web", 443, {{"ann", 100, 50}}), Reported("empty", 444, {})});

  // Ann goes from 100 to 250 and is charged the 150 between them. For bob, whose inbound is
  // already known, 70 is merely where counting starts.
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 250, 50}, {"bob", 70, 0}})}), "");
  EXPECT_EQ(Row("ann"), "250/50");
  EXPECT_EQ(Row("bob"), "0/0") << "a new client of a known inbound begins now";
  EXPECT_EQ(Column("SELECT tag FROM inbounds"), "web") << "the node has the other one no more";
  // Ann's 30 is less than the 250 before, which can only mean a reset, so her row takes over 30/10
  // instead of growing to 280. Bob goes from 70 to 80 and has used 10.
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 30, 10}, {"bob", 80, 0}})}), "");
  EXPECT_EQ(Row("ann"), "30/10") << "she was reset there";
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 31, 10}, {"bob", 80, 0}})}), "");
  EXPECT_EQ(Row("ann") + " " + Row("bob"), "31/10 10/0");
  // An unchanged report must not need the writer, or each exchange would get in the way of other
  // changes.
  ExpectRest({Reported("web", 443, {{"ann", 31, 10}, {"bob", 80, 0}})});
}

TEST_P(MergeTest, AFailureAtAnyStatementChangesNothing) {
  const std::vector<Inbound> before{Reported("web", 443, {{"ann", 1, 1}, {"eve", 1, 1}}),
                                    Reported("old", 444, {{"bob", 1, 1}})};
  const std::vector<Inbound> after{Reported("web", 445, {{"ann", 5, 5}, {"new", 1, 1}}),
                                   Reported("next", 446, {{"bob", 2, 2}})};
  EXPECT_EQ(Merge(before), "");
  // Each round lets one later statement fail. The loop ends with the first round in which the
  // merge got through before the chosen statement was reached, so every statement has had its
  // turn.
  for (int statement = 0;; ++statement) {
    // The tables are dumped anew in each round, because a merge may succeed despite a failed
    // statement and then changes them.
    const auto stored = test::Dump(Database());
    FailAt(statement);
    // This doesn't go through Merge, whose own comparison of the tables would run while the
    // failure is still set.
    const auto merged = Merger->SetRemoteTraffic(*Far, {.Inbounds = after}, Pushed);
    if (!FailNoMore()) break;
    if (!merged) {
      EXPECT_EQ(test::Dump(Database()), stored) << "statement " << statement;
    }
    EXPECT_THAT(test::Disagreements(Database()), IsEmpty()) << "statement " << statement;
  }
  EXPECT_EQ(Merge(after), "");
  // Bob has moved from "old" to "next" and is still charged only the difference, from 1 to 2.
  EXPECT_EQ(Row("ann") + " " + Row("bob"), "5/5 2/2");
  EXPECT_EQ(Column("SELECT tag FROM inbounds ORDER BY tag"), "next web");
}

TEST_P(MergeTest, AnInboundWhoseTagIsTakenHereWaits) {
  // An inbound whose tag is taken gets a prefix with the node's id, such as "n1-own" for node 1.
  // The test takes that one too, so at first there is no name left.
  const std::string prefixed = fmt::format("n{}-own", Far->Node().Id);
  AddLocal("own", "x");
  AddLocal(prefixed, "y");
  // The merge succeeds nevertheless: an inbound without a free tag doesn't hold up the rest of a
  // report.
  EXPECT_EQ(Merge({Reported("own", 443, {{"ann"}})}), "");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = 'free' WHERE tag = ?", prefixed));
  EXPECT_EQ(Merge({Reported("own", 443, {{"ann"}})}), "");
  // By id, the node's inbound comes last, so it was added only after its prefixed tag had become
  // free.
  EXPECT_EQ(Column("SELECT tag FROM inbounds ORDER BY id"), "own free " + prefixed);
}

TEST_P(MergeTest, AClientThatLeavesANodeIsKeptForAWhile) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 5, 5}, {"bob"}}), Reported("second", 444, {{"bob"}})}), "");
  // Ann is on no inbound any more and gets marked, while bob has left only one of his two.
  EXPECT_EQ(Merge({Reported("web", 443, {{"eve"}}), Reported("second", 444, {{"bob"}})}), "");
  EXPECT_EQ(Column("SELECT email FROM clients WHERE sync_orphaned_at > 0"), "ann");
  EXPECT_EQ(Row("ann"), "5/5");

  // The tombstone is what tells a client who was deleted here from one who is new on the node.
  // Without it the next report would bring eve back.
  Tombstones->Add({{.Email = "eve"}});
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    return store::DeleteClientRecords(write, TRY(db::Find<ClientRecord>(write, "WHERE email = 'eve'")),
                                      store::TrafficData::Deleted);
  }));
  EXPECT_EQ(Merge({Reported("web", 443, {{"eve"}, {"ann"}}), Reported("second", 444, {{"bob"}})}), "");
  EXPECT_EQ(Column("SELECT email FROM clients ORDER BY email"), "ann bob") << "eve was deleted here";
  EXPECT_TRUE(IsDirty()) << "and the node has yet to hear of it";
}

TEST_P(MergeTest, AClientLeavesHisGroupWhenHeDoesOnTheNode) {
  const auto report = [](std::int64_t bobHasUsed, bool isAnnThere) {
    Inbound web = Reported("web", 443, {{"ann", 100}, {"bob", bobHasUsed}});
    auto settings = SettingsDocument::Parse(web.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      // Ann stays on the inbound either way; without the member she is merely in no group.
      if (isAnnThere || EmailOf(entry) != "ann") entry["group"] = "friends";
      return true;
    });
    web.Settings.Text = settings.Text();
    return std::vector{web};
  };
  EXPECT_EQ(Merge(report(10, true)), "");
  EXPECT_EQ(Column("SELECT group_name FROM clients"), "friends friends");
  ASSERT_TRUE(Writer().Run([](store::Write& write) { return store::ResetGroupTraffic(write, "friends"); }));
  EXPECT_EQ(Merge(report(10, false)), "");
  EXPECT_EQ(Column("SELECT email FROM clients WHERE group_name <> ''"), "bob");
  EXPECT_EQ(Merge(report(15, false)), "");
  // The reset came when bob was at 10, and he is at 15 now. Neither his first 10 nor the 100 of
  // ann, who has left, may be counted.
  EXPECT_EQ(store::ListGroups(Database()).value().at(0).TrafficUsed, 5) << "of bob, since the reset";
}

TEST_P(MergeTest, NobodyOnANodeTakesTheSubscriptionIdOfAStranger) {
  AddLocal("here", "victim");
  // AddLocal gives a new client no subscription id, so she gets hers by an edit.
  ChangeHere("victim", {{"subId", "hers"}});
  const auto merge = [&](const std::map<std::string, json::value>& subIds) {
    // The mark is cleared before each merge, so IsDirty afterwards speaks of this merge alone.
    Clean();
    EXPECT_EQ(Merge({reportedWith("subId", subIds)}), "");
    return Column("SELECT sub_id FROM clients WHERE email <> 'victim' ORDER BY email");
  };
  EXPECT_EQ(merge({{"ann", "home"}, {"bob", "home"}}), "home home") << "the node's own business";
  EXPECT_FALSE(IsDirty());
  // Ann asks for the victim's id and keeps "home", while bob's change in the same report is taken.
  EXPECT_EQ(merge({{"ann", "hers"}, {"bob", "next"}}), "home next");
  EXPECT_TRUE(IsDirty()) << "the node gets her former one again";
  // Eve is new and has no former id to fall back on, so she is given a random one.
  EXPECT_THAT(merge({{"ann", "home"}, {"bob", "next"}, {"eve", "hers"}}),
              testing::MatchesRegex("home next [a-z0-9]{16}"));

  // This changes the victim in one table only, which is why the places may disagree from here on.
  // Eve isn't in the last report but still has her row, so the result is compared by its
  // beginning.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = 'next' WHERE email = 'victim'"));
  Agrees = false;
  EXPECT_THAT(merge({{"ann", "home"}, {"bob", "next"}}), testing::StartsWith("home next"))
      << "who has an equal one already keeps it";
}

TEST_P(MergeTest, NobodyOnANodeTakesTheTelegramAccountOfAStranger) {
  AddLocal("here", "victim");
  ChangeHere("victim", {{"tgId", 42}});
  Clean();
  UnixMs time = 0;
  const auto merge = [&](const std::map<std::string, json::value>& accounts) {
    // Each report is dated later than the one before, so a value that isn't taken was refused for
    // what it is and not for its age.
    const Inbound web = reportedWith("tgId", accounts, ++time);
    EXPECT_EQ(Merge({web}), "");
    EXPECT_FALSE(IsDirty()) << "the node keeps its own";
    // A refused account stays different on the node for good. If the merge took that for something
    // to write, it would do so again with each report.
    ExpectRest({web});
    return Column("SELECT tg_id || '' FROM clients WHERE email <> 'victim' ORDER BY email");
  };
  EXPECT_EQ(merge({{"ann", 7}, {"bob", 7}}), "7 7") << "the node's own business";
  EXPECT_EQ(merge({{"ann", 42}, {"bob", 8}}), "7 8");
  // Eve has no former account here, so she has none at all instead of the victim's.
  EXPECT_EQ(merge({{"ann", 9}, {"bob", 8}, {"eve", 42}}), "9 8 0");
  AddLocal("also here", "ann");
  // Ann's account is now also decided here, at the time of the last report. The next one is later
  // and would win, were it not for the victim's 42.
  ChangeHere("ann", {{"tgId", 9}, {"updated_at", time}});
  Clean();
  EXPECT_EQ(merge({{"ann", 42}, {"bob", 8}, {"eve", 42}}), "9 8 0");
}

TEST_P(MergeTest, WhatWouldHarmOtherPanelsStaysOnTheNode) {
  const json::value uuid = "11111111-2222-4333-8444-555555555555",
                    next = "11111111-2222-4333-8444-666666666666";
  EXPECT_EQ(Merge({reportedWith("id", {{"ann", uuid}})}), "");
  AddLocal("here", "ann");
  // Both inbounds must start with the same id, as ann is one client and her entries have to agree.
  ChangeHere("ann", {{"id", uuid}});
  const struct {
    const char* Key;
    json::value There;
    bool IsTaken;
  } cases[] = {
      {"id", next, true},
      {"id", json::string(40, 'x'), false},  // no server reads it
      {"id", "short", false},  // not all servers do
      {"adTag", "none", false},
      {"reverse", {{"tag", "direct"}}, false},  // the core's outbound, which would go with her
  };
  for (const auto& [key, there, isTaken] : cases) {
    Clean();
    // A refused value is no error: the merge succeeds and leaves it out.
    EXPECT_EQ(Merge({reportedWith(key, {{"ann", there}})}), "");
    // This reads the panel's own inbound and not the node's, since the question is what spreads
    // from one to the other.
    const auto here = SettingsDocument::Parse(Column("SELECT settings FROM inbounds WHERE tag = 'here'"));
    const json::value* value = here->FindClient("ann")->if_contains(key);
    // FindClient's entry may lack the member altogether, which counts as not taken.
    EXPECT_EQ(value && *value == there, isTaken) << key << there;
  }
}

TEST_P(MergeTest, ShowsWhoIsOnlineUnderThisPanelsNames) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}})}), "");
  // The inbound now has another tag here than on the node, as it would if "web" had been taken.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = ?", fmt::format("n{}-web", Far->Node().Id)));
  runtime::TrafficSnapshot snapshot{.Inbounds = {Reported("web", 443, {{"ann"}})},
                                    .OnlineTree = {{"far-guid", {"ann"}}, {"below", {"eve", "eve"}}},
                                    .ActiveInboundTree = {{"far-guid", {"web"}}, {"stray", {"x"}}}};
  ASSERT_TRUE(Merger->SetRemoteTraffic(*Far, snapshot, {}));
  // Eve is reported twice and listed once. "below" is kept although no node here has that guid.
  EXPECT_EQ(Online.GetOnlineClientsByGuid("own"),
            (core::OnlineClients::Tree{{"below", {"eve"}}, {"far-guid", {"ann"}}}));
  // The tag is translated to the one here. "x" belongs to no known inbound and is dropped together
  // with its guid.
  EXPECT_EQ(Online.GetActiveInboundsByGuid("own"),
            (core::OnlineClients::Tree{{"far-guid", {fmt::format("n{}-web", Far->Node().Id)}}}));

  // With two nodes of the same guid, that guid no longer says which one is meant, so the clients
  // are listed under a key made from the node's id.
  ASSERT_TRUE(db::Insert(Database(), Node{.Name = "clone", .Guid = "far-guid"}));
  ASSERT_TRUE(Merger->SetRemoteTraffic(*Far, snapshot, {}));
  EXPECT_EQ(Online.GetOnlineClientsByGuid("own").count(NodeKey(Far->Node().Id)), 1);
}

TEST_P(MergeTest, WhoeverIsSwitchedOffOnANodeIsCutOffHereAtOnce) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}})}), "");
  AddLocal("here", "ann");
  // Only the node's inbound is reported, yet the entry on the panel's own has to change with it,
  // or she could go on there.
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 0, 0, false}})}), "");
  // The pattern relies on the blank that the stored JSON has after a colon.
  EXPECT_EQ(Column("SELECT tag FROM inbounds WHERE settings LIKE '%\"enable\": false%' ORDER BY tag"),
            "here web");
  EXPECT_EQ(CoreMayLack, changes::Haste::AtOnce);
}

TEST_P(MergeTest, TheCoreIsToldWhatItReadsOfAClientWhoIsChangedOnANode) {
  Inbound there = Reported("web", 443, {{"ann"}});
  EXPECT_EQ(Merge({there}), "");
  AddLocal("here", "ann");
  const auto change = [&](const char* key, const json::value& value) {
    // The report is changed in place, so a later call still has what the earlier ones have set,
    // and only its own member is new.
    auto settings = SettingsDocument::Parse(there.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) { return entry[key] = value, true; });
    there.Settings.Text = settings.Text();
    EXPECT_EQ(Merge({there}), "") << key;
    return CoreMayLack;
  };
  // This has to come first. CoreMayLack keeps its last value and is never cleared between merges,
  // so after a change that concerns the core it would no longer be empty.
  EXPECT_FALSE(change("tgId", 5));
  EXPECT_EQ(change("id", "hers"), changes::Haste::AtOnce);
}

// Comparing a large report takes so long that somebody changes something here nearly always.
TEST_P(MergeTest, AReportIsOnlyComparedAgainIfItWouldOverwriteWhatWasChangedMeanwhile) {
  const auto report = [](std::int64_t up) {
    Inbound web = Reported("web", 443, {{"ann", up}, {"bob", 5}});
    web.Up = up;
    return runtime::TrafficSnapshot{.Inbounds = {std::move(web)}};
  };
  const auto sql = [&](const char* change) {
    // Plain SQL goes past the store, so the node is marked by hand, as ChangeHere does by itself.
    ASSERT_TRUE(Database().Execute(change));
    MarkDirty();
  };
  ASSERT_EQ(Merge(report(1).Inbounds), "");
  // The cases build on each other: "the same" only undoes what "who is to pay" has done.
  const std::tuple<const char*, std::function<void()>, bool> cases[] = {
      {"nothing", [] {}, true},
      {"a client's quota",
       [&] {
         ChangeHere("ann", {{"totalGB", 7}, {"updated_at", Now}});
       },
       true},
      {"an inbound", [&] { sql("UPDATE inbounds SET remark = 'new'"); }, false},
      {"who is to pay", [&] { sql("UPDATE client_traffics SET email = 'eve' WHERE email = 'ann'"); }, false},
      {"the same", [&] { sql("UPDATE client_traffics SET email = 'ann' WHERE email = 'eve'"); }, false},
      {"who has left", [&] { sql("UPDATE node_client_traffics SET moved = '1/1'"); }, false},
      {"what he has used", [&] { sql("UPDATE node_client_traffics SET is_baseline = FALSE"); }, false},
  };
  std::int64_t up = 1;
  // Each round plans a merge, changes something and then asks, inside a write, whether the plan
  // still holds. No plan is ever carried out, so the tables stay at the first report except for
  // the changes themselves.
  for (const auto& [what, change, isCurrent] : cases) {
    const nodes::MergeContext context{.NodeId = Far->Node().Id,
                                      .Now = Now,
                                      .Latest = Now,
                                      .Tombstones = *Tombstones,
                                      .WarnOnce = [](const auto&) {}};
    // The count rises each time, from 2 on, so that each plan has something to write.
    const runtime::TrafficSnapshot next = report(++up);
    const nodes::MergePlan plan = nodes::PlanMerge(Database(), context, next).value();
    change();
    EXPECT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      // IsCurrent is asked within the write, as nobody else can change anything there between the
      // answer and the use of the plan.
      EXPECT_EQ(TRY(nodes::IsCurrent(write, plan)), isCurrent) << what;
      return {};
    }));
  }
}

TEST_P(MergeTest, AnInboundThatIsChangedHereWhileTheMergeReadsItIsNotSetBack) {
  const std::vector<Inbound> web = {Reported("web", 443, {{"ann"}})};
  ASSERT_EQ(Merge(web), "");
  ChangeHere("ann", {{"comment", "a friend"}});
  Clean();
  // The node still reports 443. As long as it isn't marked, such a difference looks like a change
  // on the node, and the plan would set the port back.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 444"));
  const nodes::MergeContext context{
      .NodeId = Far->Node().Id, .Now = Now, .Tombstones = *Tombstones, .WarnOnce = [](const auto&) {}};
  const runtime::TrafficSnapshot report{.Inbounds = web};
  const nodes::MergePlan plan = nodes::PlanMerge(Database(), context, report).value();
  // The mark comes after the plan was made, so only the check inside the write can notice it.
  MarkDirty();  // it had read the node before
  EXPECT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    EXPECT_FALSE(TRY(nodes::IsCurrent(write, plan)));
    return {};
  }));
}

TEST_P(MergeTest, ClientsOfAnInboundThatTheNodeHasDeletedAreMarkedToo) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}, {"bob"}}), Reported("next", 444, {{"bob"}})}), "");
  // Bob is still on "next" and isn't marked; ann was on "web" alone.
  EXPECT_EQ(Merge({Reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(Column("SELECT email FROM clients WHERE sync_orphaned_at > 0"), "ann")
      << "or nothing would ever delete them";
}

TEST_P(MergeTest, TheRulesForAnInboundGoWhenItsNodeHasDeletedIt) {
  const auto rulesFor = [](json::array tags) {
    return CompactJson(json::object{
        {"routing", {{"rules", {{{"inboundTag", std::move(tags)}, {"outboundTag", "blocked"}}}}}}});
  };
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}}), Reported("next", 444, {{"bob"}})}), "");
  ASSERT_TRUE(Settings->SetString("xrayTemplateConfig", rulesFor({"web", "next"})));
  // One rule names both tags. It has to lose "web" and stay for "next", instead of going
  // altogether.
  EXPECT_EQ(Merge({Reported("next", 444, {{"bob"}})}), "");
  // Both sides are parsed, so the layout of the stored text plays no part.
  EXPECT_EQ(ParseJson(Settings->GetXrayConfigTemplate().value()).value(),
            ParseJson(rulesFor({"next"})).value());
}

TEST_P(MergeTest, AnEditReachesAClientThatTheNodeHasRenamed) {
  const auto named = [](const std::string& email) {
    Inbound inbound = Reported("web", 443, {{email}});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([](json::object& entry) {
      // The id is what the two reports have in common; without it robert would be a new client,
      // and bob one who has left.
      entry["id"] = "u";
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return inbound;
  };
  EXPECT_EQ(Merge({named("bob")}), "");
  // The edit is made under the old name and the node hasn't heard of it, so its next report still
  // has no quota.
  ChangeHere("bob", {{"totalGB", 700}});
  EXPECT_EQ(Merge({named("robert")}), "");
  EXPECT_EQ(Renamed, "bob to robert") << "on all inbounds";
  // The quota set here has followed him to the new name, and nobody called bob is left except
  // perhaps as an orphan.
  EXPECT_EQ(Column("SELECT email || total_gb FROM clients WHERE sync_orphaned_at = 0"), "robert700");
  // The traffic row must have the quota too, as it is stored there separately.
  EXPECT_EQ(Column("SELECT total FROM client_traffics WHERE email = 'robert'"), "700");
}

TEST_P(MergeTest, AfterTheImportOfAnOlderBackupNewerClientsKeepWhatTheyHaveUsed) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 100, 0}})}), "");
  ASSERT_TRUE(Writer().Run(store::FollowNodesAfterImport));
  const std::vector<Inbound> report{Reported("web", 443, {{"ann", 120, 0}, {"today", 500, 7}})};
  // Normally a new client of a known inbound starts at 0/0, as bob does in the first test. With
  // MayKnowMore the panel assumes that it has forgotten him, so his 500/7 count. Ann is known and
  // pays the difference from 100 to 120.
  ASSERT_TRUE(Merger->SetRemoteTraffic(*Far, {.Inbounds = report, .MayKnowMore = true}, {}));
  // The same report without the flag must neither charge him again nor take back what was charged.
  EXPECT_EQ(Merge(report), "");
  EXPECT_EQ(Row("ann") + " " + Row("today"), "120/0 500/7");
}

TEST_P(MergeTest, AfterTheImportOfAnOlderBackupANewerClientPaysForAllHisNodes) {
  const auto near = AddNode("near");
  const auto report = [](const std::string& tag, std::int64_t up) {
    Inbound inbound = Reported(tag, 443, {{.Email = tag + "s", .RowId = 1}});
    // Without a count the inbound has only its own client. Merged first, it makes the inbound
    // known, so "today" is a new client on an old inbound later.
    if (!up) return inbound;
    inbound =
        Reported(tag, 443, {{.Email = tag + "s", .RowId = 1}, {.Email = "today", .Up = up, .RowId = 2}});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([](json::object& entry) {
      if (EmailOf(entry) != "today") return false;
      entry["id"] = entry["subId"] = "his";
      return true;
    });
    inbound.Settings.Text = settings.Text();
    // He is the last in the list, so back() is his row. The same id on both nodes shows that it is
    // one person.
    inbound.ClientStats.back().UUID = inbound.ClientStats.back().SubId = "his";
    return inbound;
  };
  EXPECT_EQ(Merge({report("web", 0)}) + Merge(*near, {report("mail", 0)}), "");
  ASSERT_TRUE(Merger->SetRemoteTraffic(*Far, {.Inbounds = {report("web", 500)}, .MayKnowMore = true}, {}));
  ASSERT_TRUE(Merger->SetRemoteTraffic(*near, {.Inbounds = {report("mail", 30)}, .MayKnowMore = true}, {}));
  // The second node finds him already known here with 500, and its 30 must still be added instead
  // of being taken as a mere starting point.
  EXPECT_EQ(Row("today"), "530/0");
}

TEST_P(MergeTest, NothingIsTakenOverFromANodeThatHasRestoredABackup) {
  EXPECT_EQ(
      Merge({Reported("web", 443, {{"ann", 9, 0, true, 700}, {"today"}}), Reported("late", 444, {{"bob"}})}),
      "");
  const auto note = [&](const std::string& id) {
    return Writer()
        .Run([&](store::Write& write) { return store::NoteNodeData(write, Far->Node().Id, id); })
        .value();
  };
  // An id can only differ from one that was noted before, so the first says nothing, and the same
  // one again means that the data is still the same.
  EXPECT_FALSE(note("today's")) << "nothing is known of earlier data";
  EXPECT_FALSE(note("today's"));
  EXPECT_TRUE(note("yesterday's"));
  EXPECT_TRUE(IsDirty());
  // The restored node has an older quota, an older client and one inbound less. Taken as changes,
  // these would set ann to 100, add "old" and delete "late".
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 5, 0, true, 100}, {"old"}})}), "");
  EXPECT_EQ(Column("SELECT tag FROM inbounds ORDER BY id"), "web late");
  // Today isn't marked as an orphan either, although the node doesn't have him any more.
  EXPECT_EQ(Column("SELECT email || total_gb FROM clients WHERE sync_orphaned_at = 0 ORDER BY email"),
            "ann700 bob0 today0");
}

// Such as an entry that TUIC can't use.
TEST_P(MergeTest, WhomTheDirectoryRefusesLeavesNothingToTheNextOfHisName) {
  const auto report = [](const std::vector<There>& clients, const char* uuid) {
    Inbound web = Reported("web", 443, clients);
    web.Protocol = "tuic";
    auto settings = SettingsDocument::Parse(web.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      // Ann has an id that TUIC accepts, whatever is passed; the parameter is for eve alone.
      entry["id"] = EmailOf(entry) == "ann" ? "11111111-2222-4333-8444-555555555555" : uuid;
      return true;
    });
    web.Settings.Text = settings.Text();
    return std::vector{web};
  };
  const There ann{.Email = "ann", .RowId = 1}, eve{.Email = "eve", .Up = 70, .RowId = 2};
  EXPECT_EQ(Merge(report({ann}, "")), "");
  // Eve comes with 70 used, but as her id is refused she must get no traffic row.
  EXPECT_EQ(Merge(report({ann, eve}, "none")), "");
  EXPECT_EQ(Column("SELECT email FROM client_traffics"), "ann");
  // The second merge sees her as somebody it has already met, and must still leave her out.
  EXPECT_EQ(Merge(report({ann, eve}, "none")), "");
  EXPECT_TRUE(IsDirty()) << "she would hold up all others on the inbound";
  EXPECT_EQ(Merge(report({ann}, "")), "");
  AddLocal("here", "eve");
  // If anything of the refused eve had been kept, her 70 could now fall on the new client of that
  // name.
  EXPECT_EQ(Row("eve"), "0/0");
}

TEST_P(MergeTest, WhatADeletedClientHadUsedStaysForWhoeverIsAddedHereUnderHisName) {
  const std::pair<std::string, const char*> cases[] = {
      {"added here", "70/0"}, {"added on the node", "0/0"}, {"there with a new inbound", "0/0"}};
  const There bob{.Email = "bob", .RowId = 1};
  const Inbound web = Reported("web", 443, {bob});
  // Each client gets a row id of his own, so the node's row for the next one differs from that of
  // the one before him, although the name is the same.
  std::int64_t row = 1;
  for (const auto& [name, hasUsed] : cases) {
    There ended{.Email = name, .Total = 70, .RowId = ++row};
    EXPECT_EQ(Merge({Reported("web", 443, {bob, ended})}), "");
    // He uses up his quota of 70 and is switched off, so his row here ends at 70/0 and disabled.
    ended.Up = 70;
    ended.Enable = false;
    EXPECT_EQ(Merge({Reported("web", 443, {bob, ended})}), "");
    // The inbound loses the entry before the record is deleted, so that no settings name him any
    // more. Kept leaves his traffic row behind, which is what the rest is about.
    ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      const auto ids = TRY(write.Query<std::int64_t>("SELECT id FROM inbounds WHERE tag = 'web'"));
      TRY(store::SetInboundSettings(write, ids.at(0), web.Settings.Text));
      TRY(Tables->SyncInbound(write, ids.at(0), TRY(SettingsDocument::Parse(web.Settings.Text))));
      return store::DeleteClientRecords(write, TRY(db::Find<ClientRecord>(write, "WHERE email = ?", name)),
                                        store::TrafficData::Kept);
    }));
    Agrees = false;  // he has a traffic row, and nothing else
    EXPECT_EQ(Merge({web}), "");
    EXPECT_EQ(Row(name), "70/0");
    Agrees = true;

    Clean();
    const There next{.Email = name, .Total = 900, .RowId = ++row};
    std::vector<Inbound> report{web};
    // Whoever is added here takes over the row with its 70. On the node a new row begins at 0,
    // whether on the known inbound or on a new one.
    if (name == "added here") AddLocal("here", name, 900);
    else if (name == "added on the node") report = {Reported("web", 443, {bob, next})};
    else report.push_back(Reported("new", 444, {next}));
    // The second merge shows that the first has settled it, and that the old 70 doesn't come back.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Merge(report), "");
    EXPECT_EQ(Row(name), hasUsed) << name;
    // The condition on enable matters: a row still switched off from before would give "" instead
    // of 900.
    EXPECT_EQ(Column("SELECT total FROM client_traffics WHERE enable AND email = '" + name + "'"), "900");
    EXPECT_FALSE(IsDirty()) << name << ": the node has him as he is";
  }
}

// Value-parameterized tests don't run until they are instantiated, so this line is what brings all
// the above to life.
TEST_ON_BOTH_ENGINES(MergeTest);

}  // namespace
