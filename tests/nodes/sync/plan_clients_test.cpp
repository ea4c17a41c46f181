#include "nodes/sync/plan_clients.h"

#include "changes/traffic/lifecycle.h"
#include "nodes/sync/merge_fixture.h"
#include "store/clients/deletion.h"
#include "store/clients/renames.h"
#include "store/nodes/pending.h"
#include "store/traffic/resets.h"
#include "store/traffic/rows.h"

namespace {

using test::Day;
using test::Reported;
using test::There;

class MergedClientsTest : public test::MergeTest {};

TEST_P(MergedClientsTest, ChargesOnceHoweverLongTheNodeStaysDirty) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 100, 10'000}})}), "");
  MarkDirty();
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 200, 300}})}), "");
    EXPECT_EQ(Row("ann"), "200/300") << "she was reset, and one counter is above the old one again";
  }
  ExpectRest({Reported("web", 443, {{"ann", 200, 300}})});
}

TEST_P(MergedClientsTest, TakesOverTheLimitsThatTheNodeHasChanged) {
  constexpr std::int64_t quota = 100;
  struct Case {
    const char* Name;
    There Before;
    There After;
    std::string Row;  // enable, total, expiry, renewals, used bytes, and what has ended him
    bool PushesBack = false;
  };
  const UnixMs soon = Now + Day;
  const Case cases[] = {
      {"quota", {"a", 1, 1, true, quota}, {"a", 1, 1, true, 200}, "1 200 0 0 2"},
      {"renewal rule",
       {"a", 1, 1, true, quota, soon},
       {"a", 1, 1, true, quota, soon, 30},
       "1 100 " + std::to_string(soon) + " 0 2"},
      {"quota used up", {"a", 1, 1, true, quota}, {"a", 60, 40, false, quota}, "0 100 0 0 100 quota"},
      {"disabled within its quota", {"a", 1, 1, true, quota}, {"a", 2, 2, false, quota}, "0 100 0 0 4"},
      {"first use",
       {"a", 0, 0, true, 0, -Day},
       {"a", 1, 1, true, 0, soon},
       "1 0 " + std::to_string(soon) + " 0 2"},
      {"another expiry",
       {"a", 0, 0, true, 0, soon},
       {"a", 0, 0, true, 0, soon + 5},
       "1 0 " + std::to_string(soon + 5) + " 0 0"},
      {"renewal",
       {"a", 50, 49, true, quota, Now - 1, 1},
       {"a", 3, 4, true, quota, soon, 1, 1},
       "1 100 " + std::to_string(soon) + " 1 7"},
  };
  for (const auto& [name, before, after, row, pushesBack] : cases) {
    EXPECT_EQ(Merge({Reported("web", 443, {before})}), "") << name;
    EXPECT_EQ(Merge({Reported("web", 443, {after})}), "") << name;
    EXPECT_EQ(
        Column("SELECT TRIM(CASE WHEN enable THEN 1 ELSE 0 END || ' ' || total || ' ' || expiry_time || ' ' "
               "|| reset_count || ' ' || (up + down) || ' ' || ended_by) FROM client_traffics"),
        row)
        << name;
    EXPECT_EQ(IsDirty(), pushesBack) << name;
    Clean();
    EXPECT_EQ(Merge({Reported("other", 444, {})}), "") << name;
    for (const char* table : {"clients", "client_traffics", "node_client_traffics"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table))) << name;
  }
}

TEST_P(MergedClientsTest, AfterAResetAllThatTheNodeCountsIsChargedAndNothingFromBefore) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 500, 500}})}), "");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    TRY(store::QueueNodeResets(write, {"ann"}));
    TRY(store::ResetClientTraffics(write, {"ann"}));
    return {};
  }));
  const auto mergeAll = [&](std::initializer_list<std::int64_t> reports) {
    for (const std::int64_t used : reports)
      EXPECT_EQ(Merge({Reported("web", 443, {{"ann", used, used}})}), "");
    return Row("ann");
  };
  EXPECT_EQ(mergeAll({500, 510, 3, 4}), "0/0") << "nobody knows yet whether the node has made it";
  const std::int64_t nodeId = Far->Node().Id;
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    const auto resets = TRY(store::PendingNodeResets(write, nodeId));
    TRY(store::NoteMadeResets(write, resets));
    return store::RemoveNodeResets(write, resets);
  }));
  EXPECT_EQ(mergeAll({510, 510}), "0/0") << "the report was on its way";
  ASSERT_TRUE(store::CountFromMadeResets(Database(), Writer(), nodeId));
  EXPECT_EQ(mergeAll({600, 607}), "607/607");
}

TEST_P(MergedClientsTest, AResetAlsoLetsInWhoRanOutOnTheNodeUnseen) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 1, 0, true, 500}})}), "");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    TRY(store::QueueNodeResets(write, {"ann"}));
    TRY(store::ResetClientTraffics(write, {"ann"}));
    return store::MarkNodeDirty(write, Far->Node().Id);
  }));
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 500, 0, false, 500}})}), "");
  EXPECT_EQ(Column("SELECT email FROM clients WHERE enable"), "ann");
  EXPECT_EQ(Row("ann"), "0/0");
}

TEST_P(MergedClientsTest, AClientOfSeveralPanelsHasOneUsageAndOneExpiry) {
  AddLocal("here", "ann", 1000);
  const auto second = AddNode("second");
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET expiry_time = ?", -Day));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET expiry_time = ?", -Day));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = REPLACE(settings, '\"expiryTime\": 0', ?)",
                                 fmt::format("\"expiryTime\": {}", -Day)));
  const auto report = [&](std::int64_t up, UnixMs expiry) {
    return std::vector{Reported("web", 443, {{"ann", up, 0, true, 1000, expiry}})};
  };
  // The operator has put the client on both nodes.
  EXPECT_EQ(Merge(*Far, {Reported("web", 443, {})}), "");
  EXPECT_EQ(Merge(*second, {Reported("far", 443, {})}), "");
  ASSERT_TRUE(Database().Execute(
      "INSERT INTO client_inbounds(client_id, inbound_id) SELECT clients.id, inbounds.id FROM clients, "
      "inbounds WHERE node_id IS NOT NULL"));
  ASSERT_TRUE(
      Database().Execute("UPDATE inbounds SET settings = (SELECT settings FROM inbounds AS own WHERE "
                         "own.tag = 'here') WHERE node_id IS NOT NULL"));
  EXPECT_EQ(Merge(*Far, report(0, -Day)), "");
  EXPECT_EQ(Merge(*Far, report(30, Now + 5)), "");
  EXPECT_EQ(Row("ann"), "30/0");
  EXPECT_EQ(Column("SELECT COUNT(*) FROM inbounds WHERE settings LIKE '%" + std::to_string(Now + 5) + "%'"),
            "3");
}

TEST_P(MergedClientsTest, ClientsThatWereSwitchedOffStaySoAfterAResetOfAllTraffic) {
  Agrees = false;  // the reset enables every traffic row
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann"}, {"bob"}})}), "");
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 1, 1, false}, {"bob"}})}), "");
  Clean();
  ASSERT_TRUE(Database().Execute("UPDATE clients SET enable = ? WHERE email = 'ann'", false));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ?",
                                 Reported("", 0, {{"ann", 0, 0, false}, {"bob"}}).Settings.Text));
  ASSERT_TRUE(Writer().Run([](store::Write& write) { return store::ResetAllClientTraffics(write); }));
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 0, 0, false}, {"bob"}})}), "");
  EXPECT_EQ(Column("SELECT email FROM clients WHERE enable"), "bob");
  EXPECT_FALSE(IsDirty()) << "or the node would serve ann again";
}

TEST_P(MergedClientsTest, ARenewalReachesTheCountersOfTheClientsNodes) {
  AddLocal("here", "ann", 1000);
  EXPECT_EQ(Merge({Reported("web", 443, {})}), "");
  ASSERT_TRUE(Database().Execute(
      "INSERT INTO client_inbounds(client_id, inbound_id) SELECT clients.id, inbounds.id FROM clients, "
      "inbounds WHERE node_id IS NOT NULL"));
  ASSERT_TRUE(
      Database().Execute("UPDATE client_traffics SET up = 1000, reset = 30, expiry_time = ?", Now - 60'000));
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    changes::TrafficBatch batch;
    TRY(changes::AutoRenewClients(write, *Settings, batch));
    return batch.Store(write);
  }));
  EXPECT_EQ(Row("ann"), "0/0");
  EXPECT_EQ(Column("SELECT email FROM node_pending_resets"), "ann")
      << "or the node would disable her by her old traffic";
}

TEST_P(MergedClientsTest, ARenewalHereForgivesNothingThatWasUsedOnANodeSinceItsOwn) {
  const UnixMs end = Now - Day;
  const UnixMs next = end + 30 * Day;
  const auto report = [&](const std::vector<There>& clients) {
    return std::vector{Reported("web", 443, clients)};
  };
  const auto before = [&](const char* email, std::int64_t up = 50) {
    return There{email, up, 0, true, 0, end, 30, 0, end - Day};
  };
  const auto renewed = [&](const char* email) { return There{email, 30, 0, true, 0, next, 30, 1, end}; };
  EXPECT_EQ(Merge(report({before("ann"), before("bob"), before("eve")})), "");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    changes::TrafficBatch batch;
    TRY(changes::AutoRenewClients(write, *Settings, batch));
    TRY(store::QueueNodeResets(write, {"eve"}));  // the operator resets her once more
    return batch.Store(write);
  }));
  EXPECT_EQ(Merge(report({renewed("ann"), before("bob", 70), renewed("eve")})), "");
  EXPECT_EQ(Row("ann"), "30/0");
  EXPECT_EQ(Row("bob"), "0/0") << "the node hasn't renewed him yet";
  EXPECT_EQ(Row("eve"), "0/0");
  EXPECT_EQ(Column("SELECT email FROM node_pending_resets ORDER BY email"), "bob eve");
}

TEST_P(MergedClientsTest, AResetHereForgivesNothingThatWasUsedOnANodeSinceItsOwn) {
  const UnixMs due = Now - Day / 2;
  const auto used = [&](std::int64_t up, UnixMs lastReset) {
    Inbound inbound = Reported("web", 443, {{"ann", up}});
    inbound.ClientStats[0].LastReset = lastReset;
    EXPECT_EQ(Merge({inbound}), "");
    return Row("ann");
  };
  EXPECT_EQ(used(500, due - Day), "500/0");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    TRY(store::QueueNodeResets(write, {"ann"}, due));
    TRY(store::ResetClientTraffics(write, {"ann"}));
    return {};
  }));
  EXPECT_EQ(used(510, due - Day), "0/0") << "the node has yet to make it";
  EXPECT_EQ(used(600, due + 5), "600/0");
  EXPECT_EQ(used(607, due + 5), "607/0");
  EXPECT_EQ(Column("SELECT email FROM node_pending_resets"), "");
}

TEST_P(MergedClientsTest, FindsTheRenewalOfAClientWhoIsAlsoOnAnInboundThatCantBeRead) {
  const UnixMs due = Now - Day / 2;
  const auto used = [&](const There& ann) {
    Inbound unreadable = Reported("unreadable", 444, {ann});
    unreadable.Settings.Text = "?";
    EXPECT_EQ(Merge({unreadable, Reported("web", 443, {ann})}), "");
    return Row("ann");
  };
  EXPECT_EQ(used({.Email = "ann", .Up = 500}), "500/0");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    TRY(store::QueueNodeResets(write, {"ann"}, due));
    return store::ResetClientTraffics(write, {"ann"});
  }));
  EXPECT_EQ(used({.Email = "ann", .Up = 30, .ResetCount = 1, .ChangedAt = due}), "30/0");
  EXPECT_EQ(Column("SELECT email FROM node_pending_resets"), "");
}

TEST_P(MergedClientsTest, ARenewalThatTheNodeWasToldOfCountsOnce) {
  const auto renewals = [&](UnixMs expiry, std::int64_t there) {
    const There ann{.Email = "ann", .Expiry = expiry, .Reset = 1, .ResetCount = there};
    EXPECT_TRUE(
        Merger->SetRemoteTraffic(*Far, {.Inbounds = {Reported("web", 443, {ann})}, .Mark = ""}, Pushed));
    return Column("SELECT reset_count FROM client_traffics");
  };
  EXPECT_EQ(renewals(Now - 1, 1), "1");
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET reset_count = 2"));  // while he was elsewhere
  EXPECT_EQ(renewals(Now + Day, 3), "3");
}

TEST_P(MergedClientsTest, ATimeThatBeginsOnANodeWithAWrongClockEndsByThisOne) {
  AddLocal("here", "both");
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = email"));
  for (const UnixMs ahead : {400 * Day, -400 * Day}) {
    ASSERT_TRUE(Database().Execute("UPDATE nodes SET clock_ahead_secs = ?", ahead / 1000));
    const auto report = [](UnixMs expiry) {
      Inbound inbound =
          Reported("web", 443, {{"both", 0, 0, true, 0, expiry}, {"ann", 0, 0, true, 0, expiry}});
      for (ClientTraffic& client : inbound.ClientStats) client.SubId = client.Email;
      Inbound second = inbound;
      second.Id = second.Port = 445;
      second.Tag = "second";
      return std::vector{inbound, second};
    };
    Agrees = false;  // the local entry doesn't say what its subscription is called
    ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET expiry_time = ?", -30 * Day));
    EXPECT_EQ(Merge(report(-30 * Day)), "");
    EXPECT_EQ(Merge(report(Now + ahead + 30 * Day)), "");
    EXPECT_EQ(Column(fmt::format(
                  "SELECT email || ((expiry_time - {}) / {}) FROM client_traffics ORDER BY email", Now, Day)),
              "ann30 both30");
    Clean();
    EXPECT_EQ(Merge({Reported("other", 444, {})}), "");
  }
}

TEST_P(MergedClientsTest, ATimeThatANodeDoesntBeginBeginsHere) {
  AddLocal("here", "both");
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = email"));
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET expiry_time = ?", -30 * Day));
  const auto report = [](std::int64_t up) {
    Inbound inbound =
        Reported("web", 443, {{"both", up, 0, true, 0, -30 * Day}, {"ann", up, 0, true, 0, -30 * Day}});
    for (ClientTraffic& client : inbound.ClientStats) client.SubId = client.Email;
    return std::vector{inbound};
  };
  const auto left = [&] {
    return Column(fmt::format("SELECT email || (expiry_time / {}) FROM client_traffics ORDER BY email", Day));
  };
  Agrees = false;  // the local entry doesn't say what its subscription is called
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Merge(report(0)), "");
  EXPECT_EQ(left(), "ann-30 both-30");
  Clean();
  EXPECT_EQ(Merge(report(5)), "");
  const std::string begun = std::to_string((Now + 30 * Day) / Day);
  EXPECT_EQ(left(), "ann" + begun + " both" + begun);
  EXPECT_EQ(Merge(report(5)), "");
  EXPECT_TRUE(IsDirty()) << "the node must hear of it";
}

TEST_P(MergedClientsTest, WhatSomebodyHasUsedBeforeHisNodeGotHisNewTimeDoesNotBeginIt) {
  const auto expiryAfter = [&](std::int64_t up, UnixMs expiry, UnixMs changedAt) {
    const There ann{.Email = "ann", .Up = up, .Expiry = expiry, .ChangedAt = changedAt};
    EXPECT_EQ(Merge({Reported("web", 443, {ann})}), "");
    return Column("SELECT expiry_time FROM client_traffics");
  };
  EXPECT_EQ(expiryAfter(1, Now + Day, Now - 20), std::to_string(Now + Day));
  ChangeHere("ann", {{"expiryTime", -30 * Day}, {"updated_at", Now - 10}});
  EXPECT_EQ(expiryAfter(5, -30 * Day, Now - 10), std::to_string(-30 * Day));
  EXPECT_EQ(expiryAfter(9, -30 * Day, Now - 10), std::to_string(Now + 30 * Day));
}

TEST_P(MergedClientsTest, AResetByAnotherMasterCountsHereToo) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 400, 0, true, 500}, {"bob", 500, 0, false, 500}})}), "");
  Clean();
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = up + 30 WHERE email = 'ann'"));
  const std::string before = Row("ann");
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 5, 1, true, 500}, {"bob", 2, 0, true, 500}})}), "");
  EXPECT_EQ(before + " " + Row("ann"), "430/0 35/1") << "what she has used here stays";
  EXPECT_EQ(Row("bob"), "2/0");
  EXPECT_EQ(Column("SELECT email FROM clients WHERE enable ORDER BY email"), "ann bob");
}

TEST_P(MergedClientsTest, WhoeverAnotherMasterResetsIsServedAgainOnEveryInbound) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"bob", 1, 0, true, 500}})}), "");
  AddLocal("here", "bob", 500);
  EXPECT_EQ(Merge({Reported("web", 443, {{"bob", 500, 0, false, 500}})}), "");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    changes::TrafficBatch batch;
    TRY(changes::DisableInvalidClients(write, *Settings, batch));
    return batch.Store(write);
  }));
  const auto shut = [&] {
    return Column("SELECT tag FROM inbounds WHERE settings LIKE '%\"enable\": false%' ORDER BY tag");
  };
  EXPECT_EQ(shut(), "here web");
  Clean();
  EXPECT_EQ(Merge({Reported("web", 443, {{"bob", 2, 0, true, 500}})}), "");
  EXPECT_EQ(shut(), "");
}

TEST_P(MergedClientsTest, WhatBecameOfADeletedClientDoesNotConcernTheOneThatHasItsEmailNow) {
  const auto with = [](Inbound inbound, const char* who) {
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      entry["id"] = entry["subId"] = who;
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return inbound;
  };
  EXPECT_EQ(Merge({with(Reported("web", 443, {{"ann", 50, 0, true, 100}}), "old")}), "");
  const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    const auto settings =
        SettingsDocument::Parse(with(Reported("web", 443, {{"ann", 0, 0, true, 100}}), "new").Settings.Text)
            .value();
    TRY(store::DeleteClientRecords(write, TRY(db::Find<ClientRecord>(write, "")),
                                   store::TrafficData::Deleted));
    TRY(store::SetInboundSettings(write, id, settings.Text()));
    TRY(store::AddClientStats(write, id, TRY(settings.Clients())));
    TRY(Tables->SyncInbound(write, id, settings));
    return store::MarkNodeDirty(write, Far->Node().Id);
  }));
  EXPECT_EQ(Merge({with(Reported("web", 443, {{"ann", 100, 0, false, 100}}), "old")}), "");
  EXPECT_EQ(Merge({with(Reported("web", 443, {{"ann", 130, 0, false, 100}}), "old")}), "");
  EXPECT_EQ(Column("SELECT sub_id FROM clients WHERE enable"), "new");
  EXPECT_EQ(Row("ann"), "0/0");
}

TEST_P(MergedClientsTest, WhoeverGetsTheNameOfAClientWhoWasDeletedOnTheNodePaysNothingForHim) {
  const auto report = [](const There& client, const char* subId, UnixMs createdAt) {
    Inbound inbound = Reported("web", 443, {{.Email = "bob", .RowId = 1}, client});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      if (EmailOf(entry) != client.Email) return false;
      entry["id"] = entry["subId"] = subId;
      entry["created_at"] = createdAt;
      if (subId == std::string("old")) entry["group"] = "friends";
      return true;
    });
    inbound.Settings.Text = settings.Text();
    inbound.ClientStats.back().UUID = inbound.ClientStats.back().SubId = subId;
    return std::vector{inbound};
  };
  for (const bool isGoneSeen : {true, false}) {
    const std::string email = isGoneSeen ? "ann" : "eve";
    EXPECT_EQ(Merge(report({.Email = email, .Total = 100, .RowId = 2}, "old", 1000)), "");
    const There old{.Email = email, .Up = 90, .Down = 30, .Enable = false, .Total = 100, .RowId = 2};
    EXPECT_EQ(Merge(report(old, "old", 1000)), "");
    EXPECT_EQ(Row(email), "90/30");
    if (isGoneSeen) {
      EXPECT_EQ(Merge({Reported("web", 443, {{.Email = "bob", .RowId = 1}})}), "");
    }
    for (const std::int64_t up : {5, 8}) {
      const There next{.Email = email, .Up = up, .Total = 200, .RowId = 3};
      EXPECT_EQ(Merge(report(next, "new", 2000)), "");
      EXPECT_EQ(Row(email), fmt::format("{}/0", up));
      EXPECT_EQ(Column("SELECT sub_id || total_gb || group_name FROM clients WHERE enable AND email = '" +
                       email + "'"),
                "new200");
    }
    EXPECT_FALSE(IsDirty()) << "the node has him as he is";
  }
}

TEST_P(MergedClientsTest, ARenewalThatTheNodeMadeWhileItWasAwayIsKept) {
  const UnixMs next = Now + 30 * Day;
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 50, 49, true, 100, Now - 1, 30}})}), "");
  const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
  Now += 60'000;
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    changes::TrafficBatch batch;
    TRY(changes::DisableInvalidClients(write, *Settings, batch));
    return batch.Store(write);
  }));
  EXPECT_EQ(Column("SELECT email FROM clients WHERE enable"), "") << "nobody has heard of the renewal";
  EXPECT_TRUE(IsDirty());
  // She was renewed twice before she came to this node.
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET reset_count = 2"));
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 3, 4, true, 100, next, 30, 1}})}), "");
  EXPECT_EQ(Column("SELECT reset_count FROM client_traffics"), "3");
  EXPECT_EQ(Column("SELECT expiry_time FROM clients WHERE enable"), std::to_string(next));
  EXPECT_EQ(Row("ann"), "3/4");
  EXPECT_TRUE(store::GetInbound(Database(), id)->Settings.Text.contains(std::to_string(next)))
      << "or the next push would undo it";
}

TEST_P(MergedClientsTest, AllThatANodeCountsAfterItsRenewalIsCharged) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 50, 0, true, 0, Now - 1, 30}})}), "");
  // Another node of the client was faster.
  const UnixMs next = Now + 30 * Day;
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 1, expiry_time = ?", next));
  Agrees = false;
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 150, 0, true, 0, next, 30, 1}})}), "");
  EXPECT_EQ(Row("ann"), "151/0");
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 160, 0, true, 0, next, 30, 1}})}), "");
  EXPECT_EQ(Row("ann"), "161/0");
}

TEST_P(MergedClientsTest, WhatAClientHadUsedBeforeHeWasImportedOnTheNodeIsNotChargedForIt) {
  for (const char* email : {"ann", "old", "again"}) AddLocal(email, email);
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 9"));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = email"));
  const auto report = [&](const There& again, std::int64_t more) {
    Inbound inbound = Reported("web", 443,
                               {{.Email = "bob", .RowId = 1},
                                again,
                                {.Email = "ann", .Up = 9 + more, .RowId = -1},
                                {.Email = "old", .Up = 9 + more, .RowId = 3},  // an older node doesn't tell
                                {.Email = "eve", .Up = 5 + more, .RowId = -2}});
    for (ClientTraffic& client : inbound.ClientStats) client.SubId = client.Email;
    return std::vector{inbound};
  };
  Agrees = false;  // their entries lack what their subscriptions are called
  Inbound before = Reported("web", 443, {{.Email = "bob", .RowId = 1}, {.Email = "again", .RowId = 2}});
  before.ClientStats.back().SubId = "again";
  EXPECT_EQ(Merge({before}), "");
  const There again{.Email = "again", .Up = 9, .RowId = -3};  // was deleted there meanwhile
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Merge(report(again, 0)), "");
  EXPECT_EQ(Row("ann") + " " + Row("old") + " " + Row("again") + " " + Row("eve"), "9/0 9/0 9/0 5/0");
  EXPECT_EQ(Merge(report(again, 1)), "");
  EXPECT_EQ(Row("ann") + " " + Row("old") + " " + Row("again") + " " + Row("eve"), "10/0 10/0 9/0 6/0");
}

TEST_P(MergedClientsTest, ClientsOfAVanishedInboundKeepTheirUsageUntilTheyAreDeleted) {
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 70, 0}}), Reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(Merge({Reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(Row("ann"), "70/0");
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 2, 0}}), Reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 5, 0}}), Reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(Row("ann"), "73/0") << "the node has made it anew";
}

TEST_ON_BOTH_ENGINES(MergedClientsTest);

}  // namespace
