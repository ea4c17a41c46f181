/*
 * Merges the reports of nodes into this panel's database and checks which client a reported entry
 * becomes, where he is attached and whose values win. The first Merge of a test leaves a base of
 * what was seen on the node, and later ones compare both the new report and the local state with
 * it, so the order of merge, local change and next merge matters. Local changes go through
 * AddLocal, ChangeHere or a Writer, and results are read back with SQL. IsDirty tells whether the
 * node has yet to be given something, and Clean takes that mark away between steps.
 */
#include "nodes/sync/plan_entries.h"

#include "nodes/sync/merge_fixture.h"
#include "store/clients/deletion.h"
#include "store/nodes/pending.h"
#include "store/traffic/rows.h"

namespace {

using test::Day;
using test::Reported;
using test::There;

// GoogleTest makes a new object of this class for each test, so members that one test sets don't
// carry over to the next.
class MergedEntriesTest : public test::MergeTest {};

// The local ann and the node's ann share nothing but the email. Neither the quota, the end, the
// switch nor the traffic of the node's one may reach the local row.
TEST_P(MergedEntriesTest, ANodesClientWithTheEmailOfAnotherChangesNoLimitOfThatOne) {
  Agrees = false;  // the node's client has an entry here, but no attachment
  AddLocal("here", "ann", 1000);
  // The positional values are email, up, down, enabled, quota and expiry. So the node's ann has
  // used 1800 of 10, is off and ended yesterday, and any value that leaked through would show up
  // below.
  const std::vector<Inbound> report{Reported("web", 443, {{"ann", 900, 900, false, 10, Now - Day}, {"bob"}})};
  // The same report is merged twice, as the second time there is a base to compare with, and the
  // result has to be the same on both paths.
  EXPECT_EQ(Merge(report), "");
  EXPECT_EQ(Merge(report), "");
  // The filter on enable is part of the check: if ann had been switched off, her row would be
  // missing and the result empty.
  EXPECT_EQ(Column("SELECT total || ' ' || expiry_time || ' ' || up FROM client_traffics WHERE enable AND "
                   "email = 'ann'"),
            "1000 0 0");
  EXPECT_EQ(Column("SELECT inbounds.tag FROM client_inbounds JOIN inbounds ON inbounds.id = inbound_id JOIN "
                   "clients ON clients.id = client_id WHERE email = 'ann'"),
            "here");
  EXPECT_EQ(Column("SELECT tag FROM inbounds WHERE settings LIKE '%ann%' ORDER BY tag"), "here web")
      << "or the next push would delete the node's client";
  EXPECT_FALSE(IsDirty());
}

// The email alone doesn't decide who is one client. Both nodes report an ann with "sub-ann", who
// becomes one client with two attachments, and a bob with different subIds, whose second one stays
// unattached.
TEST_P(MergedEntriesTest, AClientWithTheSameCredentialsOnTwoNodesIsOne) {
  const auto second = AddNode("second");
  // The lambda below captures this by reference, so a new value assigned later shows up in the
  // next report without any other change.
  std::int64_t quota = 700;
  const auto report = [&](const std::string& tag, std::int64_t up, const std::string& subIdOfBob) {
    Inbound inbound = Reported(tag, 443, {{"ann", up, 0, true, quota}, {"bob", up}});
    // The subId has to be the same in the traffic row and in the settings entry, which are two
    // separate parts of a report. The entry gets it below.
    inbound.ClientStats[0].SubId = "sub-ann";
    inbound.ClientStats[1].SubId = subIdOfBob;
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      entry["subId"] = EmailOf(entry) == "ann" ? "sub-ann" : subIdOfBob;
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return std::vector{inbound};
  };
  EXPECT_EQ(Merge(report("web", 0, "sub-bob")), "");
  Agrees = false;  // the second bob has an entry here, but no attachment
  // The first round reports 0 as the count to measure from. The second reports 5, so the increase
  // of 5 goes to the one row that ann has for both nodes, hence "5/0" below.
  for (const std::int64_t up : {0, 5}) EXPECT_EQ(Merge(*second, report("far", up, "sub-other")), "");
  // Column puts the rows one after another with a space between them. "bobfar" would appear here
  // if the second bob had been taken for the first.
  EXPECT_EQ(Column("SELECT email || tag FROM clients JOIN client_inbounds ON client_id = clients.id JOIN "
                   "inbounds ON inbounds.id = inbound_id ORDER BY email, tag"),
            "annfar annweb bobweb");
  EXPECT_EQ(Row("ann"), "5/0");

  // Another master gives her a new quota. This panel doesn't undo that, wherever it hears of it first.
  quota = 900;
  EXPECT_EQ(Merge(*second, report("far", 5, "sub-other")), "");
  // The quota is stored in the client's record as well as in his traffic row, and both have to
  // follow. The condition leaves bob out, whose total is 0.
  EXPECT_EQ(Column("SELECT clients.total_gb || '/' || total FROM clients JOIN client_traffics ON "
                   "clients.email = client_traffics.email WHERE total > 0"),
            "900/900");
  // Ann's entry is in the settings of both inbounds, so the quota heard from the second node must
  // also be written to the inbound of the first.
  EXPECT_EQ(Column("SELECT COUNT(*) FROM inbounds WHERE settings LIKE '%900%'"), "2");
  EXPECT_FALSE(IsDirty());
  quota = 700;
  // The first node still reports the 700 of the base. As only this panel's value differs from the
  // base, 900 stays, and the node is marked to be given it.
  EXPECT_EQ(Merge(report("web", 0, "sub-bob")), "");
  EXPECT_EQ(Column("SELECT COUNT(*) FROM inbounds WHERE settings LIKE '%900%'"), "2");
  EXPECT_TRUE(IsDirty()) << "the first node has yet to hear of it";
}

// Follows a namesake through two renames on the node. The local bob must keep his name and his
// count of 0, whatever the other one is called there.
TEST_P(MergedEntriesTest, SomebodyElseWithTheSameNameIsNeitherRenamedNorDeletedNorCharged) {
  AddLocal("here", "bob");
  Agrees = false;  // the node's bob has an entry here, but no attachment
  const auto report = [](const char* email, std::int64_t up) {
    Inbound inbound = Reported("web", 443, {{email, up}});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& client) {
      // Both credentials are replaced, as one that was still equal to the local bob's could make
      // the two one client.
      client["id"] = client["subId"] = "there";
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return std::vector{inbound};
  };
  // An increase from 5 to 9 would be charged to the local bob if rows were matched by email alone.
  for (const std::int64_t up : {5, 9}) EXPECT_EQ(Merge(report("bob", up)), "");
  EXPECT_EQ(Row("bob"), "0/0");
  // The name "rob" is free here, so the node's client can now have a record of his own. Renamed
  // stays empty, as the local bob isn't the one who was renamed.
  EXPECT_EQ(Merge(report("rob", 9)), "");
  EXPECT_EQ(Renamed, "");

  // He can't get his old name here, so the node gives him the new one again.
  EXPECT_EQ(Merge(report("bob", 11)), "");
  // When rob came in, his count was 9, and it is 11 now. He is charged the difference of 2 under
  // the name he has here, and bob still nothing.
  EXPECT_EQ(Row("bob") + " " + Row("rob"), "0/0 2/0");
  EXPECT_TRUE(IsDirty());
}

// A deletion that was made here must stay with the client it was meant for, even if the node has
// an entry with the same email.
TEST_P(MergedEntriesTest, WhoIsDeletedHereTakesNobodyWithHimWhoHasHisNameOnANode) {
  AddLocal("here", "bob");
  Agrees = false;  // the node's bob has an entry here, but no attachment
  Inbound there = Reported("web", 443, {{"bob"}});
  auto settings = SettingsDocument::Parse(there.Settings.Text).value();
  settings.ChangeClients([](json::object& client) {
    client["id"] = client["subId"] = "there";
    return true;
  });
  there.Settings.Text = settings.Text();
  EXPECT_EQ(Merge({there}), "");
  // The tombstone has the credentials of the local bob next to his name. The node's bob has
  // "there" for both, so it must not be applied to him.
  Tombstones->Add({{.Email = "bob", .SubID = "here", .UUID = "here"}});
  ASSERT_TRUE(Writer().Run([&](store::Write& write) {
    return store::DeleteClientRecords(write, {db::First<ClientRecord>(write, "WHERE email = 'bob'").value()},
                                      store::TrafficData::Deleted);
  }));
  EXPECT_EQ(Merge({there}), "");
  EXPECT_FALSE(IsDirty()) << "the node would lose its bob";
  // The entry of the other bob is still in the text kept for the node's inbound, so a push of that
  // text leaves him in place.
  EXPECT_EQ(Column("SELECT tag FROM inbounds WHERE settings LIKE '%there%'"), "web");
}

// A merge of three sides: the first report is the base, and each side has departed from it. bob
// got a quota here, old was deleted here, ann was removed there, and new was added there.
TEST_P(MergedEntriesTest, WhatBothSidesHaveChangedIsMerged) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 1, 1}, {"bob"}, {"old"}})}), "");
  ChangeHere("bob", {{"totalGB", 700}});
  const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
  // One transaction takes old out of the settings, then out of the attachments, then deletes his
  // record and traffic. If one of these were left, the next merge would meet a client who is half
  // deleted.
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {  // old is deleted here
    auto settings = TRY(SettingsDocument::Parse(TRY(store::GetInbound(write, id)).Settings.Text));
    settings.RemoveClients([](const json::object& entry) { return EmailOf(entry) == "old"; });
    TRY(store::SetInboundSettings(write, id, settings.Text()));
    TRY(Tables->SyncInbound(write, id, settings));
    return store::DeleteClientRecords(write, TRY(db::Find<ClientRecord>(write, "WHERE email = 'old'")),
                                      store::TrafficData::Deleted);
  }));
  // old is still reported, now switched off and with new traffic. Neither may bring him back, as
  // his entry was in the base and is missing here.
  EXPECT_EQ(Merge({Reported("web", 443, {{"bob"}, {"old", 9, 9, false}, {"new"}})}), "");
  EXPECT_EQ(Column("SELECT email || total_gb FROM clients WHERE sync_orphaned_at = 0 ORDER BY email"),
            "bob700 new0");
  // A client who was removed on the node keeps his record, with the time at which he became an
  // orphan, whereas old, deleted here, has no record at all.
  EXPECT_EQ(Column("SELECT email FROM clients WHERE sync_orphaned_at > 0"), "ann") << "she was removed there";
}

// The reports give no date of change, so none can claim to be the later one. Where both sides have
// changed the same value, the local one wins. The values that weren't changed here stay as they
// are.
TEST_P(MergedEntriesTest, WhatWasChangedHereOfAClientCountsMoreThanWhatTheNodeHasChanged) {
  const UnixMs soon = Now + Day;
  struct Case {
    const char* Story;
    json::object Here;  // what the operator changes
    There OnNode;  // by then
    std::string After;  // enabled, quota, expiry in days, and renewal
  };
  // The base is the same for all cases: enabled, a quota of 100, an end in one day and a renewal
  // after 30. For example, with 500 here and 200 there against that 100, the result is 500.
  const Case cases[] = {
      {"disabled here", {{"enable", false}}, {"ann", 0, 0, true, 100, soon, 30}, "0 100 1 30"},
      {"prolonged here, and shortened there",
       {{"expiryTime", Now + 5 * Day}},
       {"ann", 0, 0, true, 100, Now + 2 * Day, 30},
       "1 100 5 30"},
      {"another quota on each side", {{"totalGB", 500}}, {"ann", 0, 0, true, 200, soon, 30}, "1 500 1 30"},
      {"another renewal on each side", {{"reset", 10}}, {"ann", 0, 0, true, 100, soon, 20}, "1 100 1 10"},
  };
  for (const auto& [story, here, there, after] : cases) {
    EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 0, 0, true, 100, soon, 30}})}), "") << story;
    ChangeHere("ann", here);
    EXPECT_EQ(Merge({Reported("web", 443, {there})}), "") << story;
    // CASE writes the flag as 1 or 0, whatever text an engine has for booleans. The expiry is
    // turned into whole days from Now, so an end at Now + 5 * Day gives 5.
    EXPECT_EQ(Column(fmt::format("SELECT CASE WHEN enable THEN 1 ELSE 0 END || ' ' || total_gb || ' ' || "
                                 "((expiry_time - {}) / {}) || ' ' || reset FROM clients",
                                 Now, Day)),
              after)
        << story;
    // What follows gives the next case a fresh start. ann drops out of the report, and then her
    // record, her traffic and the node's counts are deleted, or the next case would compare with
    // the values of this one.
    Clean();
    EXPECT_EQ(Merge({Reported("other", 444, {})}), "") << story;
    for (const char* table : {"clients", "client_traffics", "node_client_traffics"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table))) << story;
  }
}

// The node has this comment on all of its clients.
std::vector<Inbound> reportWith(const char* comment, const std::vector<There>& clients) {
  Inbound inbound = Reported("web", 443, clients);
  auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
  settings.ChangeClients([&](json::object& client) {
    client["comment"] = comment;
    return true;
  });
  inbound.Settings.Text = settings.Text();
  return {inbound};
}

// A node that has switched a client off for his quota reports him as disabled. The rest of his
// entry must still be read for changes, here a new limitIp.
TEST_P(MergedEntriesTest, WhatIsChangedOnANodeOfWhoeverHasUsedUpHisQuotaThereCounts) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 0, 0, true, 5}})}), "");
  AddLocal("local", "ann", 5);
  // The count has reached the quota, 5 of 5, so being off is a consequence of that.
  Inbound there = Reported("web", 443, {{"ann", 5, 0, false, 5}});
  auto settings = SettingsDocument::Parse(there.Settings.Text).value();
  // The comma operator makes the assignment first and then gives true as the result of the lambda.
  settings.ChangeClients([](json::object& entry) { return entry["limitIp"] = 3, true; });
  there.Settings.Text = settings.Text();
  EXPECT_EQ(Merge({there}), "");
  EXPECT_EQ(Column("SELECT limit_ip FROM clients"), "3");
}

// The line is down, and both operators work on. "late" was changed here after the node's operator had changed
// him, and "ann" is also elsewhere.
TEST_P(MergedEntriesTest, WhoeverHasLeftANodeTakesAlongWhatWasDecidedThere) {
  const auto report = [](const There& there, const json::object& members) {
    std::vector<There> clients(3, there);
    // The three names belong to the size of 3 above. A longer vector would read past the end of
    // the array.
    for (std::size_t i = 0; i < clients.size(); ++i) clients[i].Email = std::array{"ann", "bob", "late"}[i];
    Inbound inbound = Reported("web", 443, clients);
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      for (const auto& member : members) entry[member.key()] = member.value();
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return std::vector{inbound};
  };
  EXPECT_EQ(Merge(report({.Total = 100, .ChangedAt = Now - 30}, {{"id", "leaked"}, {"group", "old"}})), "");
  AddLocal("local", "ann", 100);
  // His change here is 5 ms old and that of the node 10 ms, so for the values that both have
  // changed, the quota and limitIp, his local ones are later.
  ChangeHere("late", {{"totalGB", 300}, {"limitIp", 3}, {"updated_at", Now - 5}});
  // Takes all three off the node's inbound, in the settings and in the attachments, and marks the
  // node as one that has to be told. The condition on node_id picks that inbound, as "local"
  // belongs to no node.
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    const Inbound web = TRY(db::First<Inbound>(write, "WHERE node_id IS NOT NULL"));
    TRY(store::SetInboundSettings(write, web.Id, "{}"));
    TRY(Tables->SyncInbound(write, web.Id, TRY(SettingsDocument::Parse("{}"))));
    return store::MarkNodeDirty(write, web.NodeID);
  }));
  // The members don't include the group that the first report had, so its absence is one of the
  // changes made on the node.
  const auto there = report({.Enable = false, .Total = 200, .Expiry = Now + Day, .ChangedAt = Now - 10},
                            {{"id", "leaked"}, {"limitIp", 2}});
  EXPECT_EQ(Merge(there), "");
  // Both tables are read with the same leading columns, so a difference between the record and the
  // traffic row of a client would be seen.
  const auto values = [&](const char* table, const char* columns) {
    return Column(
        fmt::format("SELECT email || ' ' || CASE WHEN enable THEN 'on' ELSE 'off' END || ' ' || "
                    "((expiry_time - {}) / {}) || {} FROM {} ORDER BY email",
                    Now, Day, columns, table));
  };
  // The group follows the uuid without a space, so "leaked" at the end means that "old" has gone.
  // late has 300 and 3 from here, but the switch and the end from the node, as nobody had changed
  // those here.
  EXPECT_EQ(values("clients", "' ' || total_gb || ' ' || limit_ip || ' ' || uuid || group_name"),
            "ann off 1 200 2 leaked bob off 1 200 2 leaked late off 1 300 3 leaked");
  EXPECT_EQ(values("client_traffics", "' ' || total"), "ann off 1 200 bob off 1 200 late off 1 300");
  // ann's other inbound is local, and its text has to follow her record, or her entry there would
  // keep the former limit.
  EXPECT_THAT(Column("SELECT settings FROM inbounds WHERE tag = 'local'"),
              testing::HasSubstr(R"("limitIp": 2)"));
  // The decisions are taken over, but the clients stay off the inbound they were removed from.
  EXPECT_EQ(Column("SELECT settings FROM inbounds WHERE tag = 'web'"), "{}");
  ExpectRest(there);
}

// When he was put on an inbound concerns that one alone.
TEST_P(MergedEntriesTest, WhoWasOnlyTakenOffANodeBringsNothingAlong) {
  // A first date is followed by pairs of a name and a date of its own. Here everything dates from
  // 30 ms ago except "joined", which is later and must not make ann look changed.
  const std::string dates = fmt::format("{} joined={}", Now - 30, Now - 10);
  const std::vector report{
      Reported("web", 443, {{.Email = "ann", .ChangedAt = Now - 30, .Dates = dates}, {"bob"}})};
  EXPECT_EQ(Merge(report), "");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    const Inbound web = TRY(db::First<Inbound>(write, "WHERE node_id IS NOT NULL"));
    auto settings = TRY(SettingsDocument::Parse(web.Settings.Text));
    settings.RemoveClients([](const json::object& entry) { return EmailOf(entry) == "ann"; });
    TRY(store::SetInboundSettings(write, web.Id, settings.Text()));
    TRY(Tables->SyncInbound(write, web.Id, settings));
    return store::MarkNodeDirty(write, web.NodeID);
  }));
  ExpectRest(report);
}

// The line is down. Somebody puts "ann" and "bob" on another inbound of the node, while they get new keys
// here, as theirs have leaked. "bob" is also elsewhere.
TEST_P(MergedEntriesTest, WhoJoinsAnotherInboundOfANodeBringsOnlyWhatWasChangedThere) {
  const auto report = [](const std::string& tag, std::int64_t port, const json::object& members) {
    Inbound inbound = Reported(tag, port, {{"ann"}, {"bob"}});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      for (const auto& member : members) entry[member.key()] = member.value();
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return inbound;
  };
  // The two differ in tgId and in the date. The old keys and limitIp are the same in both, so
  // although the later report repeats them, they aren't changes.
  const json::object before{{"id", "leaked"}, {"subId", "leaked"}, {"limitIp", 1}, {"tgId", 1}},
      after{{"id", "leaked"}, {"subId", "leaked"}, {"limitIp", 1}, {"tgId", 2}, {"updated_at", Now - 10}};
  // The second inbound is reported empty at first, so that ann and bob join one that is already
  // known.
  EXPECT_EQ(Merge({report("web", 443, before), Reported("other", 444, {})}), "");
  AddLocal("local", "bob");
  for (const char* email : {"ann", "bob"})
    ChangeHere(email,
               {{"id", email}, {"subId", email}, {"limitIp", 3}, {"tgId", 1}, {"updated_at", Now - 20}});
  // The report is dated 10 ms ago, later than the change here 20 ms ago. If the later form won as
  // a whole, the leaked keys would come back.
  EXPECT_EQ(Merge({report("web", 443, after), report("other", 444, after)}), "");
  EXPECT_EQ(
      Column("SELECT email || ' ' || uuid || ' ' || sub_id || ' ' || limit_ip || ' ' || tg_id FROM clients"),
      "ann ann ann 3 2 bob bob bob 3 2");
  // This covers both inbounds of the node as well as "local": the entries that have just joined
  // must get the new keys too.
  EXPECT_EQ(Column("SELECT tag FROM inbounds WHERE settings LIKE '%leaked%'"), "");
  EXPECT_TRUE(IsDirty()) << "the node has yet to hear of the new keys";
}

// A hacked node makes up a client whom it has never had. It may guess when he was created, as many are at
// once.
TEST_P(MergedEntriesTest, ANodeGetsHoldOfNobodyByGuessingWhenHeWasCreated) {
  AddLocal("local", "ann", 100);
  // The node's entry below gets the same value, so a match by the creation time alone would give
  // ann a quota of 5 and attach her to "web".
  ASSERT_TRUE(Database().Execute("UPDATE clients SET created_at = 7"));
  Inbound inbound = Reported("web", 443, {{.Email = "ann", .Total = 5, .ChangedAt = Now - 10}});
  auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
  settings.ChangeClients([](json::object& entry) {
    entry["created_at"] = 7;
    return true;
  });
  inbound.Settings.Text = settings.Text();
  Agrees = false;  // the node's entry stays there, and belongs to nobody here
  EXPECT_EQ(Merge({inbound}), "");
  EXPECT_EQ(Column("SELECT total_gb FROM clients"), "100");
  EXPECT_EQ(Column("SELECT tag FROM inbounds JOIN client_inbounds ON inbound_id = inbounds.id"), "local");
}

// The node's operator takes clients off their inbound, and puts them on it again later. What he, or another
// master, decides meanwhile is in no entry that is reported.
TEST_P(MergedEntriesTest, WhoeverComesBackToANodeIsWhatWasDecidedOfHimLast) {
  // Row ids stay with the position in the list, so a row can be recognised after its email has
  // changed.
  const auto clients = [](const There& ann) {
    std::vector<There> all(3, ann);
    for (std::size_t i = 0; i < all.size(); ++i) {
      all[i].Email = std::array{"ann", "bob", "late"}[i];
      all[i].RowId = static_cast<std::int64_t>(i) + 1;
    }
    return all;
  };
  const There before{.ChangedAt = Now - 30},
      after{.Enable = false, .Total = 200, .Expiry = Now + Day, .ChangedAt = Now - 10};
  EXPECT_EQ(Merge({Reported("web", 443, clients(before))}), "");
  AddLocal("local", "ann");
  Inbound without = Reported("web", 443, clients(before));
  // The entries are gone while the traffic rows are still reported, now without a subId. The rows
  // alone must not keep anybody attached.
  without.Settings.Text = R"({"clients":[]})";
  for (ClientTraffic& row : without.ClientStats) row.SubId.clear();
  EXPECT_EQ(Merge({without}), "");
  EXPECT_EQ(Column("SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id"), "ann");
  // The row with id 1 now has another name, but without an entry there is nothing to show that
  // it's still the ann who is also on "local".
  without.ClientStats[0].Email = "anna";
  EXPECT_EQ(Merge({without}), "");
  EXPECT_EQ(Renamed, "") << "the node has nobody any more who is also elsewhere";

  // This is later than the node's change 10 ms ago, so late must keep his switch and his end when
  // he comes back.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET updated_at = ? WHERE email = 'late'", Now - 5));
  std::vector<There> back = clients(after);
  // She comes back with a new name and her old subId. Together with her entry, that is enough to
  // rename the client here.
  back[0].Email = "anna";
  back[0].SubId = "ann";
  EXPECT_EQ(Merge({Reported("web", 443, back)}), "");
  EXPECT_EQ(Renamed, "ann to anna");
  EXPECT_EQ(Column(fmt::format("SELECT email || ' ' || CASE WHEN enable THEN 'on' ELSE 'off' END || ' ' || "
                               "((expiry_time - {}) / {}) FROM clients WHERE email <> 'late' ORDER BY email",
                               Now, Day)),
            "anna off 1 bob off 1");
  EXPECT_EQ(Column("SELECT email FROM clients WHERE enable AND expiry_time = 0"), "late")
      << "changed here since";
}

// Another master of the node would take an earlier date for a form that was put back, and undo what was
// decided here.
TEST_P(MergedEntriesTest, WhatIsMergedOfTwoFormsIsAsLateAsTheLaterOne) {
  EXPECT_EQ(Merge({Reported("web", 443, {{.Email = "ann", .ChangedAt = Now - 30}})}), "");
  ChangeHere("ann", {{"expiryTime", Now + Day}, {"updated_at", Now - 20}});
  EXPECT_EQ(Merge({Reported("web", 443, {{.Email = "ann", .Total = 200, .ChangedAt = Now - 10}})}), "");
  // The end comes from here, set 20 ms ago, and the quota from the node, set 10 ms ago. The merged
  // form gets the later of the two dates, in the record and in the settings.
  EXPECT_EQ(Column("SELECT total_gb || ' ' || expiry_time || ' ' || updated_at FROM clients"),
            fmt::format("200 {} {}", Now + Day, Now - 10));
  EXPECT_THAT(Column("SELECT settings FROM inbounds"),
              testing::HasSubstr(fmt::format(R"("updated_at": {})", Now - 10)));
}

// The inbound was pushed with its clients, and the node's program doesn't know one of their fields.
TEST_P(MergedEntriesTest, AnOlderNodeTakesNoValueAwayThatCameWithANewInbound) {
  const std::vector report{Reported("web", 443, {{"ann"}})};
  EXPECT_EQ(Merge(report), "");
  ChangeHere("ann", {{"limitIp", 3}});
  // The base now has limitIp 3 as if it had been seen on the node, so the report without it looks
  // like a removal there. The subquery needs a single inbound, or it would have several rows to
  // give.
  ASSERT_TRUE(Database().Execute(
      "UPDATE node_seen_inbounds SET tag_here = '', settings = (SELECT settings FROM inbounds)"));
  EXPECT_EQ(Merge(report), "");
  EXPECT_EQ(Column("SELECT limit_ip FROM clients"), "3");
}

TEST_P(MergedEntriesTest, EachPanelHasCommentsOfItsOwn) {
  EXPECT_EQ(Merge(reportWith("pays late", {{"ann"}})), "");
  ChangeHere("ann", {{"comment", "from Ghent"}});
  // Without this, a mark left by ChangeHere could not be told from one that the next merge sets.
  Clean();
  EXPECT_EQ(Merge(reportWith("pays at once", {{"ann"}})), "");
  EXPECT_EQ(Column("SELECT comment FROM clients"), "from Ghent");
  EXPECT_FALSE(IsDirty()) << "the node keeps its own";
}

TEST_P(MergedEntriesTest, AfterTheImportOfAnOlderBackupTheNodesNamesAndCommentsCount) {
  EXPECT_EQ(Merge(reportWith("then", {{.Email = "ann", .Up = 1, .RowId = 1},
                                      {.Email = "bob", .Up = 2, .RowId = 2},
                                      {.Email = "eve", .Up = 3, .RowId = 3}})),
            "");
  // The names have moved round in a circle: row 1 from ann to bob, row 2 from bob to eve, row 3
  // from eve to ann. Each new name is still in use when the renames begin, so they can't simply be
  // done one after another.
  const auto now = reportWith("now", {{.Email = "bob", .Up = 1, .ChangedAt = 9, .RowId = 1},
                                      {.Email = "eve", .Up = 2, .ChangedAt = 9, .RowId = 2},
                                      {.Email = "ann", .Up = 3, .ChangedAt = 9, .RowId = 3}});
  // Calls the merger directly, as this report has to say that the node may know more than this
  // panel.
  ASSERT_TRUE(Merger->SetRemoteTraffic(*Far, {.Inbounds = now, .MayKnowMore = true}, {}));
  // The counts must follow the row ids: 1 was ann's and is bob's now.
  EXPECT_EQ(Row("bob") + " " + Row("eve") + " " + Row("ann"), "1/0 2/0 3/0");
  EXPECT_EQ(Column("SELECT comment FROM clients"), "now now now");
}

TEST_P(MergedEntriesTest, AClientThatWasRenamedOnOneSideIsNotDoubled) {
  // Everybody but ann gets the same id and subId, whatever his name, which is what makes bob,
  // bobby and robert one client.
  const auto settings = [](const std::vector<std::string>& emails, const std::string& comment,
                           UnixMs changedAt = 0) {
    Inbound inbound = Reported("web", 443, {{"ann"}});
    auto document = SettingsDocument::Parse(inbound.Settings.Text).value();
    for (const std::string& email : emails)
      document.AppendClient({{"email", email},
                             {"enable", true},
                             {"subId", "s"},
                             {"id", "u"},
                             {"comment", comment},
                             {"updated_at", changedAt}});
    return document;
  };
  // The remark doubles as the comment in the entries. Each name also gets a traffic row, which has
  // no subId here.
  const auto there = [&](const std::vector<std::string>& emails, const std::string& remark,
                         UnixMs changedAt = 0) {
    Inbound inbound = Reported("web", 443, {{"ann"}});
    inbound.Remark = remark;
    inbound.Settings.Text = settings(emails, remark, changedAt).Text();
    for (const std::string& email : emails) inbound.ClientStats.push_back({.Enable = true, .Email = email});
    return std::vector{inbound};
  };
  // Before is what the node reports first, Here and There are the names on the two sides
  // afterwards, and After lists who is attached in the end. A client who was doubled would make a
  // third name.
  struct Case {
    std::vector<std::string> Before;
    const char* Here;
    const char* There;
    UnixMs ChangedThere;
    std::string After;
  };
  // A client that the node has got from here but hasn't reported yet is renamed here or there, and then one
  // that both know is renamed there.
  for (const auto& [before, here, thereNow, changedThere, after] :
       {Case{{}, "bobby", "bob", 0, "ann bobby"}, Case{{}, "bob", "robert", Now + 5, "ann robert"},
        Case{{"bob"}, "bob", "robert", 0, "ann robert"}}) {
    EXPECT_EQ(Merge(there(before, "")), "");
    const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
    // Writes his entry, his traffic row and his attachment, as if he had been added or changed
    // here, and marks the node. It isn't reported yet, so in the first two cases the base doesn't
    // know him.
    ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      const SettingsDocument changed = settings({here}, "changed here");
      TRY(store::SetInboundSettings(write, id, changed.Text()));
      TRY(store::AddClientStats(write, id, {{.Email = here, .Enable = true}}));
      TRY(Tables->SyncInbound(write, id, changed));
      return store::MarkNodeDirty(write, Far->Node().Id);
    }));
    EXPECT_EQ(Merge(there({thereNow}, "changed there", changedThere)), "");
    EXPECT_EQ(
        Column("SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id ORDER BY email"),
        after);
    // ann stays through all cases, so the cleaning spares her. The other one has to lose his
    // traffic row, his entry and his record before his credentials are used again.
    Clean();
    ASSERT_TRUE(Database().Execute("DELETE FROM client_traffics WHERE email <> 'ann'"));
    EXPECT_EQ(Merge(there({}, "")), "");
    ASSERT_TRUE(Database().Execute("DELETE FROM clients WHERE email <> 'ann'"));
  }
}

// TEST_P only defines the tests. They run once this has given the suite its parameters.
TEST_ON_BOTH_ENGINES(MergedEntriesTest);

}  // namespace
