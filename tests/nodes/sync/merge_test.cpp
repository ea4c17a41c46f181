#include "nodes/sync/merge.h"

#include <future>

#include <gmock/gmock.h>

#include "base/text/text.h"
#include "changes/traffic/lifecycle.h"
#include "db/record.h"
#include "nodes/sync/pairs.h"
#include "store/clients/deletion.h"
#include "store/clients/renames.h"
#include "store/inbounds/rows.h"
#include "store/nodes/import.h"
#include "store/nodes/pending.h"
#include "store/nodes/rows.h"
#include "store/nodes/seen.h"
#include "store/traffic/resets.h"
#include "store/traffic/rows.h"
#include "support/agreement.h"
#include "support/small_node.h"
#include "support/store_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr UnixMs day = 86'400'000;

// A client as a node reports it: its entry, and its traffic row.
struct There {
  std::string Email;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  bool Enable = true;
  std::int64_t Total = 0;
  UnixMs Expiry = 0;
  std::int64_t Reset = 0;
  std::int64_t ResetCount = 0;
  UnixMs ChangedAt = 0;
  std::int64_t RowId = 0;
};

Inbound reported(const std::string& tag, std::int64_t port, const std::vector<There>& clients) {
  json::array entries;
  std::vector<ClientTraffic> rows;
  for (const There& client : clients) {
    entries.push_back(json::object{{"email", client.Email},
                                   {"enable", client.Enable},
                                   {"expiryTime", client.Expiry},
                                   {"reset", client.Reset},
                                   {"totalGB", client.Total},
                                   {"updated_at", client.ChangedAt}});
    rows.push_back({.Id = client.RowId,
                    .Enable = client.Enable,
                    .Email = client.Email,
                    .Up = client.Up,
                    .Down = client.Down,
                    .ExpiryTime = client.Expiry,
                    .Total = client.Total,
                    .Reset = client.Reset,
                    .ResetCount = client.ResetCount});
  }
  return {.Id = port,
          .Enable = true,
          .Port = port,
          .Protocol = "vless",
          .Settings = {WrittenJson(json::object{{"clients", entries}})},
          .Tag = tag,
          .ClientStats = rows};
}

class MergeTest : public test::StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    if (IsSkipped()) return;
    settings_.emplace(Database(), Writer(), codec_, environment_);
    tombstones_.emplace(TestClock());
    tables_.emplace(*tombstones_);
    merger_.emplace(nodes::Merger::Sources{.Database = Database(),
                                           .Writer = Writer(),
                                           .Settings = *settings_,
                                           .Tables = *tables_,
                                           .Tombstones = *tombstones_,
                                           .Online = online_,
                                           .Rename =
                                               [this](auto& email, auto& next) {
                                                 renamed_ = email + " to " + next;
                                                 return Fail("not here");
                                               }},
                    changes::Hooks(), TestClock());
    node_ = addNode("far");
  }

  std::shared_ptr<runtime::Remote> addNode(const std::string& name) {
    Node record{.Name = name, .Guid = name + "-guid", .Status = "online"};
    record.Id = db::Insert(Database(), record).value();
    return std::make_shared<runtime::Remote>(record, transport_);
  }

  // Returns "" or the error.
  std::string merge(std::vector<Inbound> inbounds) { return merge(*node_, std::move(inbounds)); }
  std::string merge(runtime::Remote& node, std::vector<Inbound> inbounds) {
    const auto merged = merger_->SetRemoteTraffic(node, {.Inbounds = std::move(inbounds)}, pushed_);
    if (merged && agrees_) {
      EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
    }
    return merged ? "" : merged.error().Text;
  }

  // A merge that changes nothing works although somebody else has the writer.
  void expectRest(const std::vector<Inbound>& inbounds) {
    const auto done = Writer().Run([&](store::Write&) -> Result<void> {
      auto merging = std::async(std::launch::async, [&] { return merge(inbounds); });
      if (merging.wait_for(std::chrono::seconds(4)) != std::future_status::ready) return Fail("it waits");
      EXPECT_EQ(merging.get(), "");
      return {};
    });
    EXPECT_TRUE(done) << "the merge has something to write";
  }

  // Returns the columns of a query as text, rows joined by blanks.
  std::string column(const std::string& sql) { return Join(Database().Query<std::string>(sql).value(), " "); }
  std::string row(const std::string& email) {
    return column("SELECT up || '/' || down FROM client_traffics WHERE email = '" + email + "'");
  }
  void markDirty() {
    ASSERT_TRUE(
        Writer().Run([&](store::Write& write) { return store::MarkNodeDirty(write, node_->Node().Id); }));
  }

  // Changes a client of the node's only inbound, as the operator does here. The node has yet to hear of it.
  void changeHere(const std::string& email, const json::object& members) {
    ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      const Inbound inbound = TRY(db::First<Inbound>(write, "WHERE node_id IS NOT NULL"));
      const auto before = TRY(SettingsDocument::Parse(inbound.Settings.Text));
      auto settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
      settings.ChangeClients([&](json::object& entry) {
        if (EmailOf(entry) != email) return false;
        for (const auto& member : members) entry[member.key()] = member.value();
        return true;
      });
      TRY(store::SetInboundSettings(write, inbound.Id, settings.Text()));
      TRY(store::UpdateClientTraffics(write, inbound.Id, before, settings));
      TRY(tables_->SyncInbound(write, inbound.Id, settings));
      return store::MarkNodeDirty(write, node_->Node().Id);
    }));
  }
  void clean() { ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false)); }
  bool isDirty() { return store::GetNodeSyncState(Database(), node_->Node().Id)->Dirty; }

  // An inbound of this panel itself.
  void addLocal(const std::string& tag, const std::string& email, std::int64_t total = 0) {
    const json::object client{{"email", email}, {"enable", true}, {"totalGB", total}, {"expiryTime", 0}};
    const json::object settings{{"clients", json::array{client}}};
    const std::int64_t id =
        db::Insert(
            Database(),
            Inbound{.Enable = true, .Protocol = "vless", .Settings = {WrittenJson(settings)}, .Tag = tag})
            .value();
    ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      const auto document = TRY(SettingsDocument::Parse(WrittenJson(settings)));
      TRY(store::AddClientStats(write, id, TRY(document.Clients())));
      return tables_->SyncInbound(write, id, document);
    }));
  }

  const net::HttpClient http_;
  const Codec codec_;
  const Environment environment_;
  const runtime::NodeTransport transport_{{.Http = http_, .Codec = codec_}};
  core::OnlineClients online_;
  std::optional<store::Settings> settings_;
  std::optional<store::ClientTombstones> tombstones_;
  std::optional<store::ClientTables> tables_;
  std::optional<nodes::Merger> merger_;
  std::shared_ptr<runtime::Remote> node_;
  nodes::PushState pushed_;
  std::string renamed_;  // the client whom the merge has last renamed here
  bool agrees_ = true;  // whether the four places of each client must agree after a merge
};

TEST_P(MergeTest, TakesOverANodesInboundsAndThenChargesWhatItsClientsUse) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 100, 50}}), reported("empty", 444, {})}), "");
  EXPECT_EQ(column("SELECT tag FROM inbounds ORDER BY tag"), "empty web");
  EXPECT_EQ(row("ann"), "100/50") << "the clients of a new inbound bring what they have used";
  expectRest({reported("web", 443, {{"ann", 100, 50}}), reported("empty", 444, {})});

  EXPECT_EQ(merge({reported("web", 443, {{"ann", 250, 50}, {"bob", 70, 0}})}), "");
  EXPECT_EQ(row("ann"), "250/50");
  EXPECT_EQ(row("bob"), "0/0") << "a new client of a known inbound begins now";
  EXPECT_EQ(column("SELECT tag FROM inbounds"), "web") << "the node has the other one no more";
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 30, 10}, {"bob", 80, 0}})}), "");
  EXPECT_EQ(row("ann"), "30/10") << "she was reset there";
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 31, 10}, {"bob", 80, 0}})}), "");
  EXPECT_EQ(row("ann") + " " + row("bob"), "31/10 10/0");
  expectRest({reported("web", 443, {{"ann", 31, 10}, {"bob", 80, 0}})});
}

TEST_P(MergeTest, ChargesOnceHoweverLongTheNodeStaysDirty) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 100, 10'000}})}), "");
  markDirty();
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(merge({reported("web", 443, {{"ann", 200, 300}})}), "");
    EXPECT_EQ(row("ann"), "200/300") << "she was reset, and one counter is above the old one again";
  }
  expectRest({reported("web", 443, {{"ann", 200, 300}})});
}

TEST_P(MergeTest, AFailureAtAnyStatementChangesNothing) {
  const std::vector<Inbound> before{reported("web", 443, {{"ann", 1, 1}, {"eve", 1, 1}}),
                                    reported("old", 444, {{"bob", 1, 1}})};
  const std::vector<Inbound> after{reported("web", 445, {{"ann", 5, 5}, {"new", 1, 1}}),
                                   reported("next", 446, {{"bob", 2, 2}})};
  EXPECT_EQ(merge(before), "");
  for (int statement = 0;; ++statement) {
    const auto stored = test::Dump(Database());
    FailAt(statement);
    const auto merged = merger_->SetRemoteTraffic(*node_, {.Inbounds = after}, pushed_);
    if (!FailNoMore()) break;
    if (!merged) {
      EXPECT_EQ(test::Dump(Database()), stored) << "statement " << statement;
    }
    EXPECT_THAT(test::Disagreements(Database()), IsEmpty()) << "statement " << statement;
  }
  EXPECT_EQ(merge(after), "");
  EXPECT_EQ(row("ann") + " " + row("bob"), "5/5 2/2");
  EXPECT_EQ(column("SELECT tag FROM inbounds ORDER BY tag"), "next web");
}

TEST_P(MergeTest, AnInboundWhoseTagIsTakenHereWaits) {
  const std::string prefixed = fmt::format("n{}-own", node_->Node().Id);
  addLocal("own", "x");
  addLocal(prefixed, "y");
  EXPECT_EQ(merge({reported("own", 443, {{"ann"}})}), "");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = 'free' WHERE tag = ?", prefixed));
  EXPECT_EQ(merge({reported("own", 443, {{"ann"}})}), "");
  EXPECT_EQ(column("SELECT tag FROM inbounds ORDER BY id"), "own free " + prefixed);
}

TEST_P(MergeTest, ANodesClientWithTheEmailOfAnotherChangesNoLimitOfThatOne) {
  agrees_ = false;  // the node's client has an entry here, but no attachment
  addLocal("here", "ann", 1000);
  const std::vector<Inbound> report{reported("web", 443, {{"ann", 900, 900, false, 10, Now - day}, {"bob"}})};
  EXPECT_EQ(merge(report), "");
  EXPECT_EQ(merge(report), "");
  EXPECT_EQ(column("SELECT total || ' ' || expiry_time || ' ' || up FROM client_traffics WHERE enable AND "
                   "email = 'ann'"),
            "1000 0 0");
  EXPECT_EQ(column("SELECT inbounds.tag FROM client_inbounds JOIN inbounds ON inbounds.id = inbound_id JOIN "
                   "clients ON clients.id = client_id WHERE email = 'ann'"),
            "here");
  EXPECT_EQ(column("SELECT tag FROM inbounds WHERE settings LIKE '%ann%' ORDER BY tag"), "here web")
      << "or the next push would delete the node's client";
  EXPECT_FALSE(isDirty());
}

TEST_P(MergeTest, AClientWithTheSameCredentialsOnTwoNodesIsOne) {
  const auto second = addNode("second");
  std::int64_t quota = 700;
  const auto report = [&](const std::string& tag, std::int64_t up, const std::string& subIdOfBob) {
    Inbound inbound = reported(tag, 443, {{"ann", up, 0, true, quota}, {"bob", up}});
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
  EXPECT_EQ(merge(report("web", 0, "sub-bob")), "");
  agrees_ = false;  // the second bob has an entry here, but no attachment
  for (const std::int64_t up : {0, 5}) EXPECT_EQ(merge(*second, report("far", up, "sub-other")), "");
  EXPECT_EQ(column("SELECT email || tag FROM clients JOIN client_inbounds ON client_id = clients.id JOIN "
                   "inbounds ON inbounds.id = inbound_id ORDER BY email, tag"),
            "annfar annweb bobweb");
  EXPECT_EQ(row("ann"), "5/0");

  // Another master gives her a new quota. This panel doesn't undo that, wherever it hears of it first.
  quota = 900;
  EXPECT_EQ(merge(*second, report("far", 5, "sub-other")), "");
  EXPECT_EQ(column("SELECT clients.total_gb || '/' || total FROM clients JOIN client_traffics ON "
                   "clients.email = client_traffics.email WHERE total > 0"),
            "900/900");
  EXPECT_EQ(column("SELECT COUNT(*) FROM inbounds WHERE settings LIKE '%900%'"), "2");
  EXPECT_FALSE(isDirty());
  quota = 700;
  EXPECT_EQ(merge(report("web", 0, "sub-bob")), "");
  EXPECT_EQ(column("SELECT COUNT(*) FROM inbounds WHERE settings LIKE '%900%'"), "2");
  EXPECT_TRUE(isDirty()) << "the first node has yet to hear of it";
}

TEST_P(MergeTest, TakesOverTheLimitsThatTheNodeHasChanged) {
  constexpr std::int64_t quota = 100;
  struct Case {
    const char* Name;
    There Before;
    There After;
    std::string Row;  // enable, total, expiry, renewals, used bytes, and what has ended him
    bool PushesBack = false;
  };
  const UnixMs soon = Now + day;
  const Case cases[] = {
      {"quota", {"a", 1, 1, true, quota}, {"a", 1, 1, true, 200}, "1 200 0 0 2"},
      {"quota used up", {"a", 1, 1, true, quota}, {"a", 60, 40, false, quota}, "0 100 0 0 100 quota"},
      {"disabled within its quota", {"a", 1, 1, true, quota}, {"a", 2, 2, false, quota}, "0 100 0 0 4"},
      {"first use",
       {"a", 0, 0, true, 0, -day},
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
    EXPECT_EQ(merge({reported("web", 443, {before})}), "") << name;
    EXPECT_EQ(merge({reported("web", 443, {after})}), "") << name;
    EXPECT_EQ(
        column("SELECT TRIM(CASE WHEN enable THEN 1 ELSE 0 END || ' ' || total || ' ' || expiry_time || ' ' "
               "|| reset_count || ' ' || (up + down) || ' ' || ended_by) FROM client_traffics"),
        row)
        << name;
    EXPECT_EQ(isDirty(), pushesBack) << name;
    clean();
    EXPECT_EQ(merge({reported("other", 444, {})}), "") << name;
    for (const char* table : {"clients", "client_traffics", "node_client_traffics"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table))) << name;
  }
}

TEST_P(MergeTest, KnowsTheCertificatesThatTheNodeShowsAndKeepsThemFromAnOlderOne) {
  Inbound there = reported("web", 443, {});
  const auto stored = [&] {
    return Database().Query<std::string>("SELECT COALESCE(certificates, '') FROM inbounds").value().at(0);
  };
  for (const char* shown : {"", R"([{"sha256":"aa"}])", R"([{"sha256":"bb"}])"}) {
    there.Certificates.Text = shown;
    EXPECT_EQ(merge({there}), "");
    EXPECT_EQ(stored(), shown);
  }
  there.Certificates.Text.clear();
  EXPECT_EQ(merge({there}), "");
  EXPECT_EQ(stored(), R"([{"sha256":"bb"}])");
}

TEST_P(MergeTest, FollowsInboundsWhoseTagHasChangedAndMixesUpNone) {
  const std::string prefixed = fmt::format("n{}-web", node_->Node().Id);
  EXPECT_EQ(merge({reported("tcp", 443, {{"ann"}}), reported("web", 444, {{"bob"}})}), "");
  EXPECT_EQ(merge({reported("tcp", 443, {{"ann"}}), reported("udp", 443, {{"eve"}}),
                   reported(prefixed, 444, {{"bob"}})}),
            "");
  EXPECT_EQ(column("SELECT tag FROM inbounds ORDER BY id"), "tcp web udp") << "two may share a port";
  EXPECT_EQ(merge({reported("tcp", 443, {{"ann"}}), reported("udp", 443, {{"eve"}}),
                   reported("moved", 444, {{"bob"}})}),
            "");
  EXPECT_EQ(column("SELECT tag FROM inbounds ORDER BY id"), "tcp web udp");
  Inbound anew = reported("x", 443, {{"ann"}});
  anew.Id = 9;
  EXPECT_EQ(merge({anew, reported("moved", 444, {{"bob"}})}),
            R"(setRemoteTraffic: inbound "x" has ambiguous compatible central aliases)");
  EXPECT_EQ(column("SELECT email FROM clients ORDER BY email"), "ann bob eve");
}

TEST_P(MergeTest, ReportsThatMakeNoSenseDeleteNothing) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 5, 5}}), reported("second", 444, {{"bob"}})}), "");
  const auto stored = test::Dump(Database());
  Inbound broken = reported("web", 443, {});
  broken.Settings.Text = "[";
  Inbound wrong = reported("second", 99'999, {});
  EXPECT_EQ(merge({reported("", 443, {})}), "the node reports an inbound without a tag");
  EXPECT_EQ(merge({broken, wrong}), "");
  EXPECT_EQ(test::Dump(Database()), stored);
}

TEST_P(MergeTest, AnEmptyListOfClientsIsAFaultOfTheNodeOnlyIfTheyAreStillAttachedThere) {
  const std::vector<Inbound> known{reported("web", 443, {{"ann", 5, 5}, {"bob"}})};
  struct Case {
    const char* Name;
    const char* SubId;  // in their traffic rows; null: there are none
    bool IsFault;
  };
  const Case cases[] = {
      {"lost", "s1", true}, {"taken off the inbound", "", false}, {"deleted", nullptr, false}};
  for (const auto& [name, subId, isFault] : cases) {
    EXPECT_EQ(merge(known), "") << name;
    clean();
    Inbound empty = known[0];
    empty.Settings = reported("web", 443, {}).Settings;
    for (ClientTraffic& row : empty.ClientStats) row.SubId = subId ? subId : "";
    if (!subId) empty.ClientStats.clear();
    EXPECT_EQ(merge({empty}), "") << name;
    EXPECT_EQ(
        column("SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id ORDER BY email"),
        isFault ? "ann bob" : "")
        << name;
    EXPECT_EQ(isDirty(), isFault) << name << ": the node gets its clients back";
  }
}

TEST_P(MergeTest, AClientThatLeavesANodeIsKeptForAWhile) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 5, 5}, {"bob"}}), reported("second", 444, {{"bob"}})}), "");
  EXPECT_EQ(merge({reported("web", 443, {{"eve"}}), reported("second", 444, {{"bob"}})}), "");
  EXPECT_EQ(column("SELECT email FROM clients WHERE sync_orphaned_at > 0"), "ann");
  EXPECT_EQ(row("ann"), "5/5");

  tombstones_->Add({{.Email = "eve"}});
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    return store::DeleteClientRecords(write, TRY(db::Find<ClientRecord>(write, "WHERE email = 'eve'")),
                                      store::TrafficData::Deleted);
  }));
  EXPECT_EQ(merge({reported("web", 443, {{"eve"}, {"ann"}}), reported("second", 444, {{"bob"}})}), "");
  EXPECT_EQ(column("SELECT email FROM clients ORDER BY email"), "ann bob") << "eve was deleted here";
  EXPECT_TRUE(isDirty()) << "and the node has yet to hear of it";
}

TEST_P(MergeTest, KeepsAResetUntilTheNodeHasMadeIt) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 500, 500}})}), "");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    TRY(store::QueueNodeResets(write, {"ann"}));
    TRY(write.Execute("DELETE FROM node_client_traffics"));
    TRY(write.Execute("UPDATE client_traffics SET up = 0, down = 0"));
    return {};
  }));
  for (const std::int64_t used : {500, 510, 510, 3, 4})
    EXPECT_EQ(merge({reported("web", 443, {{"ann", used, used}})}), "");
  EXPECT_EQ(row("ann"), "10/10");
  ASSERT_TRUE(Database().Execute("DELETE FROM node_pending_resets"));
  for (const std::int64_t used : {5, 7}) EXPECT_EQ(merge({reported("web", 443, {{"ann", used, used}})}), "");
  EXPECT_EQ(row("ann"), "12/12");
}

TEST_P(MergeTest, AResetAlsoLetsInWhoRanOutOnTheNodeUnseen) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 1, 0, true, 500}})}), "");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    TRY(store::QueueNodeResets(write, {"ann"}));
    TRY(store::ResetClientTraffics(write, {"ann"}));
    return store::MarkNodeDirty(write, node_->Node().Id);
  }));
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 500, 0, false, 500}})}), "");
  EXPECT_EQ(column("SELECT email FROM clients WHERE enable"), "ann");
  EXPECT_EQ(row("ann"), "0/0");
}

TEST_P(MergeTest, AnInboundThatTheNodeRefusesHoldsBackNoOther) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann"}}), reported("refused", 444, {{"bob"}})}), "");
  markDirty();
  pushed_ = {.Reconciled = nodes::Reconciled{.Pending = {2}},
             .DirtyAt = store::GetNodeSyncState(Database(), node_->Node().Id)->DirtyAt};
  const std::vector<Inbound> report{reported("web", 443, {{"ann"}, {"eve"}}),
                                    reported("refused", 444, {{"old"}})};
  EXPECT_EQ(merge(report), "");
  EXPECT_EQ(column("SELECT email FROM clients ORDER BY email"), "ann bob eve");
  markDirty();  // another change, which the node has yet to get
  EXPECT_EQ(merge({reported("web", 443, {{"ann"}, {"eve"}, {"late"}}), reported("refused", 444, {{"bob"}})}),
            "");
  EXPECT_EQ(column("SELECT email FROM clients ORDER BY email"), "ann bob eve late");
}

TEST_P(MergeTest, AClientOfSeveralPanelsHasOneUsageAndOneExpiry) {
  addLocal("here", "ann", 1000);
  const auto second = addNode("second");
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET expiry_time = ?", -day));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET expiry_time = ?", -day));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = REPLACE(settings, '\"expiryTime\": 0', ?)",
                                 fmt::format("\"expiryTime\": {}", -day)));
  const auto report = [&](std::int64_t up, UnixMs expiry) {
    return std::vector{reported("web", 443, {{"ann", up, 0, true, 1000, expiry}})};
  };
  // The operator has put the client on both nodes.
  EXPECT_EQ(merge(*node_, {reported("web", 443, {})}), "");
  EXPECT_EQ(merge(*second, {reported("far", 443, {})}), "");
  ASSERT_TRUE(Database().Execute(
      "INSERT INTO client_inbounds(client_id, inbound_id) SELECT clients.id, inbounds.id FROM clients, "
      "inbounds WHERE node_id IS NOT NULL"));
  ASSERT_TRUE(
      Database().Execute("UPDATE inbounds SET settings = (SELECT settings FROM inbounds AS own WHERE "
                         "own.tag = 'here') WHERE node_id IS NOT NULL"));
  EXPECT_EQ(merge(*node_, report(0, -day)), "");
  EXPECT_EQ(merge(*node_, report(30, Now + 5)), "");
  EXPECT_EQ(row("ann"), "30/0");
  EXPECT_EQ(column("SELECT COUNT(*) FROM inbounds WHERE settings LIKE '%" + std::to_string(Now + 5) + "%'"),
            "3");
}

TEST_P(MergeTest, ShowsWhoIsOnlineUnderThisPanelsNames) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann"}})}), "");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = ?", fmt::format("n{}-web", node_->Node().Id)));
  runtime::TrafficSnapshot snapshot{.Inbounds = {reported("web", 443, {{"ann"}})},
                                    .OnlineTree = {{"far-guid", {"ann"}}, {"below", {"eve", "eve"}}},
                                    .ActiveInboundTree = {{"far-guid", {"web"}}, {"stray", {"x"}}}};
  ASSERT_TRUE(merger_->SetRemoteTraffic(*node_, snapshot, {}));
  EXPECT_EQ(online_.GetOnlineClientsByGuid("own"),
            (core::OnlineClients::Tree{{"below", {"eve"}}, {"far-guid", {"ann"}}}));
  EXPECT_EQ(online_.GetActiveInboundsByGuid("own"),
            (core::OnlineClients::Tree{{"far-guid", {fmt::format("n{}-web", node_->Node().Id)}}}));

  ASSERT_TRUE(db::Insert(Database(), Node{.Name = "clone", .Guid = "far-guid"}));
  ASSERT_TRUE(merger_->SetRemoteTraffic(*node_, snapshot, {}));
  EXPECT_EQ(online_.GetOnlineClientsByGuid("own").count(NodeKey(node_->Node().Id)), 1);
}

TEST_P(MergeTest, ClientsThatWereSwitchedOffStaySoAfterAResetOfAllTraffic) {
  agrees_ = false;  // the reset enables every traffic row
  EXPECT_EQ(merge({reported("web", 443, {{"ann"}, {"bob"}})}), "");
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 1, 1, false}, {"bob"}})}), "");
  clean();
  ASSERT_TRUE(Database().Execute("UPDATE clients SET enable = ? WHERE email = 'ann'", false));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ?",
                                 reported("", 0, {{"ann", 0, 0, false}, {"bob"}}).Settings.Text));
  ASSERT_TRUE(Writer().Run([](store::Write& write) { return store::ResetAllClientTraffics(write); }));
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 0, 0, false}, {"bob"}})}), "");
  EXPECT_EQ(column("SELECT email FROM clients WHERE enable"), "bob");
  EXPECT_FALSE(isDirty()) << "or the node would serve ann again";
}

TEST_P(MergeTest, ARenamedClientIsChargedForAllThatItUses) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 100, 0}, {"old", 7, 0}})}), "");
  const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
  for (int i = 0; i < 2; ++i)  // once for each inbound of the client
    ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      TRY(store::RenameClientRows(write, id, "ann", Client{.Email = "anna", .Enable = true}));
      return {};
    }));
  EXPECT_EQ(column("SELECT email || up FROM node_client_traffics ORDER BY email"), "anna100 old7");
}

TEST_P(MergeTest, TwoNodesThatAreTakenOverAtOnceMixUpNoClients) {
  const auto second = addNode("second");
  const nodes::MergeContext context{.NodeId = second->Node().Id,
                                    .Now = Now,
                                    .Corrected = {},
                                    .Tombstones = *tombstones_,
                                    .WarnOnce = [](const std::string&) {}};
  const runtime::TrafficSnapshot report{.Inbounds = {reported("far", 444, {{"ann"}})}};
  const auto plan = nodes::PlanMerge(Database(), context, report).value();
  const auto isCurrent = [&] {
    bool isCurrent = false;
    EXPECT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      isCurrent = TRY(nodes::IsCurrent(write, plan));
      return {};
    }));
    return isCurrent;
  };
  EXPECT_TRUE(isCurrent());
  EXPECT_EQ(merge({reported("web", 443, {{"ann"}})}), "");
  EXPECT_FALSE(isCurrent()) << "each node has an ann of its own";
}

TEST_P(MergeTest, ClientsOfAnInboundThatTheNodeHasDeletedAreMarkedToo) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann"}, {"bob"}}), reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(merge({reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(column("SELECT email FROM clients WHERE sync_orphaned_at > 0"), "ann")
      << "or nothing would ever delete them";
}

TEST_P(MergeTest, ANodeThatHasLostEverythingGetsItBack) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann"}})}), "");
  EXPECT_EQ(merge({}), "");
  EXPECT_TRUE(isDirty());
  EXPECT_EQ(column("SELECT tag FROM inbounds"), "web");
  EXPECT_EQ(column("SELECT tag FROM node_seen_inbounds"), "") << "what it hasn't got back yet isn't deleted";
}

TEST_P(MergeTest, AnInboundThatWasDeletedHereStaysSoAlthoughTheNodeHasKeptIt) {
  const std::vector<Inbound> report{reported("web", 443, {}), reported("next", 444, {})};
  EXPECT_EQ(merge(report), "");
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds WHERE tag = 'web'"));
  EXPECT_EQ(merge(report), "");
  EXPECT_EQ(column("SELECT tag FROM inbounds"), "next");
  EXPECT_TRUE(isDirty()) << "the node is to delete it again";
}

TEST_P(MergeTest, ANewInboundIsItselfUnderTheTagThatTheNodeGaveIt) {
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Enable = true,
                                             .Port = 443,
                                             .Protocol = "vless",
                                             .Settings = {"{}"},
                                             .Tag = "web",
                                             .NodeID = node_->Node().Id}));
  EXPECT_EQ(merge({reported("web-2", 443, {{"ann"}})}), "");
  EXPECT_EQ(column("SELECT tag FROM inbounds"), "web");
}

TEST_P(MergeTest, ARenewalReachesTheCountersOfTheClientsNodes) {
  addLocal("here", "ann", 1000);
  EXPECT_EQ(merge({reported("web", 443, {})}), "");
  ASSERT_TRUE(Database().Execute(
      "INSERT INTO client_inbounds(client_id, inbound_id) SELECT clients.id, inbounds.id FROM clients, "
      "inbounds WHERE node_id IS NOT NULL"));
  ASSERT_TRUE(
      Database().Execute("UPDATE client_traffics SET up = 1000, reset = 30, expiry_time = ?", Now - 60'000));
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    changes::TrafficBatch batch;
    TRY(changes::AutoRenewClients(write, *settings_, batch));
    return batch.Store(write);
  }));
  EXPECT_EQ(row("ann"), "0/0");
  EXPECT_EQ(column("SELECT email FROM node_pending_resets"), "ann")
      << "or the node would disable her by her old traffic";
}

TEST_P(MergeTest, TheLatestChangeOfAClientsTermsCountsOnWhicheverSideItWasMade) {
  const UnixMs soon = Now + day, later = Now + 20 * day;
  struct Case {
    const char* Story;
    json::object Here;  // what the operator changes here
    There OnNode;  // by then
    std::string EndedBy;  // who ended him here, if anything
    std::string After;  // enabled, quota, expiry in days
    bool PushesBack = false;
  };
  const Case cases[] = {
      {"prolonged there", {}, {"ann", 0, 0, true, 100, later}, "", "1 100 20"},
      {"paid there after his end", {}, {"ann", 0, 0, true, 100, later}, "expiry", "1 100 20"},
      {"more quota there after it was used up", {}, {"ann", 0, 0, true, 900, soon}, "quota", "1 900 1"},
      {"shortened there", {}, {"ann", 0, 0, true, 100, Now + day / 2}, "", "1 100 0"},
      {"switched off there", {}, {"ann", 0, 0, false, 100, soon}, "", "0 100 1"},
      {"put back there by a master that hasn't heard of the latest change",
       {{"updated_at", Now - 5}},
       {.Email = "ann", .Total = 100, .Expiry = later, .ChangedAt = Now - 10},
       "",
       "1 100 1",
       true},
      {"later there than here",
       {{"expiryTime", Now + 5 * day}, {"updated_at", Now - 10}},
       {.Email = "ann", .Total = 100, .Expiry = later, .ChangedAt = Now - 5},
       "",
       "1 100 20"},
      {"later here than there",
       {{"expiryTime", Now + 5 * day}, {"updated_at", Now - 5}},
       {.Email = "ann", .Total = 100, .Expiry = later, .ChangedAt = Now - 10},
       "",
       "1 100 5",
       true},
  };
  for (const auto& [story, here, there, endedBy, after, pushesBack] : cases) {
    EXPECT_EQ(merge({reported("web", 443, {{"ann", 0, 0, true, 100, soon}})}), "") << story;
    if (!here.empty()) changeHere("ann", here);
    if (!endedBy.empty()) {
      changeHere("ann", {{"enable", false}});
      ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET ended_by = ?", endedBy));
    }
    EXPECT_EQ(merge({reported("web", 443, {there})}), "") << story;
    EXPECT_EQ(
        column(fmt::format("SELECT CASE WHEN clients.enable THEN 1 ELSE 0 END || ' ' || total || ' ' || "
                           "((client_traffics.expiry_time - {}) / {}) FROM clients JOIN client_traffics "
                           "ON clients.email = client_traffics.email",
                           Now, day)),
        after)
        << story;
    clean();
    EXPECT_EQ(merge({reported("web", 443, {there})}), "") << story;
    EXPECT_EQ(isDirty(), pushesBack) << story;
    clean();
    EXPECT_EQ(merge({reported("other", 444, {})}), "") << story;
    for (const char* table : {"clients", "client_traffics", "node_client_traffics"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table))) << story;
  }
}

TEST_P(MergeTest, SomebodyElseWithTheSameNameIsNeitherRenamedNorDeletedNorCharged) {
  addLocal("here", "bob");
  agrees_ = false;  // the node's bob has an entry here, but no attachment
  const auto report = [](const char* email, std::int64_t up) {
    Inbound inbound = reported("web", 443, {{email, up}});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& client) {
      client["id"] = client["subId"] = "there";
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return std::vector{inbound};
  };
  for (const std::int64_t up : {5, 9}) EXPECT_EQ(merge(report("bob", up)), "");
  EXPECT_EQ(row("bob"), "0/0");
  EXPECT_EQ(merge(report("rob", 9)), "");
  EXPECT_EQ(renamed_, "");
  EXPECT_EQ(merge(report("bob", 9)), "");

  tombstones_->Add({{.Email = "bob", .SubID = "here", .UUID = "here"}});
  ASSERT_TRUE(Writer().Run([&](store::Write& write) {
    return store::DeleteClientRecords(write, {db::First<ClientRecord>(write, "WHERE email = 'bob'").value()},
                                      store::TrafficData::Deleted);
  }));
  EXPECT_EQ(merge(report("bob", 9)), "");
  EXPECT_FALSE(isDirty()) << "the node would lose its bob";
  EXPECT_EQ(column("SELECT tag FROM inbounds WHERE settings LIKE '%there%'"), "web");
}

TEST_P(MergeTest, ANodeWhoseClockIsAheadDisablesAndRenewsClientsOnlyForItself) {
  const UnixMs soon = Now + 10 * day, later = Now + 400 * day;
  EXPECT_EQ(
      merge({reported("web", 443, {{"paid", 1, 0, true, 0, soon}, {"renews", 5, 0, true, 0, soon, 30}})}),
      "");
  const std::vector<Inbound> report{reported("web", 443,
                                             {{"paid", 2, 0, false, 0, soon, 0, 0, later},
                                              {"renews", 3, 0, true, 0, later + 30 * day, 30, 14, later}})};
  for (const bool isPutRight : {true, false, false}) {
    EXPECT_EQ(merge(report), "");
    EXPECT_EQ(isDirty(), isPutRight) << "the node would do the same again";
    clean();
  }
  EXPECT_EQ(column("SELECT email FROM clients WHERE enable AND expiry_time = " + std::to_string(soon) +
                   " ORDER BY email"),
            "paid renews");
  EXPECT_EQ(row("renews"), "8/0");
  Now += day / 24;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(merge(report), "");
  EXPECT_TRUE(isDirty()) << "its clock may have been set meanwhile";
}

TEST_P(MergeTest, WhatAnOperatorChangesOnANodeWhoseClockIsAheadCounts) {
  const UnixMs soon = Now + 10 * day, later = Now + 400 * day;
  EXPECT_EQ(merge({reported("web", 443, {{"longer", 0, 0, true, 0, soon}, {"more", 0, 0, true, 5, soon}})}),
            "");
  EXPECT_EQ(merge({reported("web", 443,
                            {{"longer", 0, 0, true, 0, soon + day, 0, 0, later},
                             {"more", 0, 0, true, 7, soon, 0, 0, later}})}),
            "");
  EXPECT_EQ(column(fmt::format(
                "SELECT email || total || (expiry_time - {}) FROM client_traffics ORDER BY email", soon)),
            "longer0" + std::to_string(day) + " more70");
}

TEST_P(MergeTest, ATimeThatBeginsOnANodeWithAWrongClockEndsByThisOne) {
  addLocal("here", "both");
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = email"));
  for (const UnixMs ahead : {400 * day, -400 * day}) {
    ASSERT_TRUE(Database().Execute("UPDATE nodes SET clock_ahead_secs = ?", ahead / 1000));
    const auto report = [](UnixMs expiry) {
      Inbound inbound =
          reported("web", 443, {{"both", 0, 0, true, 0, expiry}, {"ann", 0, 0, true, 0, expiry}});
      for (ClientTraffic& client : inbound.ClientStats) client.SubId = client.Email;
      return std::vector{inbound};
    };
    agrees_ = false;  // the local entry doesn't say what its subscription is called
    ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET expiry_time = ?", -30 * day));
    EXPECT_EQ(merge(report(-30 * day)), "");
    EXPECT_EQ(merge(report(Now + ahead + 30 * day)), "");
    EXPECT_EQ(column(fmt::format(
                  "SELECT email || ((expiry_time - {}) / {}) FROM client_traffics ORDER BY email", Now, day)),
              "ann30 both30");
    clean();
    EXPECT_EQ(merge({reported("other", 444, {})}), "");
  }
}

TEST_P(MergeTest, ATimeThatANodeDoesntBeginBeginsHere) {
  addLocal("here", "both");
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = email"));
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET expiry_time = ?", -30 * day));
  const auto report = [](std::int64_t up) {
    Inbound inbound =
        reported("web", 443, {{"both", up, 0, true, 0, -30 * day}, {"ann", up, 0, true, 0, -30 * day}});
    for (ClientTraffic& client : inbound.ClientStats) client.SubId = client.Email;
    return std::vector{inbound};
  };
  const auto left = [&] {
    return column(fmt::format("SELECT email || (expiry_time / {}) FROM client_traffics ORDER BY email", day));
  };
  agrees_ = false;  // the local entry doesn't say what its subscription is called
  for (int i = 0; i < 2; ++i) EXPECT_EQ(merge(report(0)), "");
  EXPECT_EQ(left(), "ann-30 both-30");
  clean();
  EXPECT_EQ(merge(report(5)), "");
  const std::string begun = std::to_string((Now + 30 * day) / day);
  EXPECT_EQ(left(), "ann" + begun + " both" + begun);
  EXPECT_EQ(merge(report(5)), "");
  EXPECT_TRUE(isDirty()) << "the node must hear of it";
}

TEST_P(MergeTest, WhatBothSidesHaveChangedIsMerged) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 1, 1}, {"bob"}, {"old"}})}), "");
  changeHere("bob", {{"totalGB", 700}});
  const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {  // old is deleted here
    auto settings = TRY(SettingsDocument::Parse(TRY(store::GetInbound(write, id)).Settings.Text));
    settings.RemoveClients([](const json::object& entry) { return EmailOf(entry) == "old"; });
    TRY(store::SetInboundSettings(write, id, settings.Text()));
    TRY(tables_->SyncInbound(write, id, settings));
    return store::DeleteClientRecords(write, TRY(db::Find<ClientRecord>(write, "WHERE email = 'old'")),
                                      store::TrafficData::Deleted);
  }));
  EXPECT_EQ(merge({reported("web", 443, {{"bob"}, {"old", 9, 9, false}, {"new"}})}), "");
  EXPECT_EQ(column("SELECT email || total_gb FROM clients WHERE sync_orphaned_at = 0 ORDER BY email"),
            "bob700 new0");
  EXPECT_EQ(column("SELECT email FROM clients WHERE sync_orphaned_at > 0"), "ann") << "she was removed there";
}

TEST_P(MergeTest, WhatWasChangedHereOfAClientCountsMoreThanWhatTheNodeHasChanged) {
  const UnixMs soon = Now + day;
  struct Case {
    const char* Story;
    json::object Here;  // what the operator changes
    There OnNode;  // by then
    std::string After;  // enabled, quota, expiry in days, and renewal
  };
  const Case cases[] = {
      {"disabled here", {{"enable", false}}, {"ann", 0, 0, true, 100, soon, 30}, "0 100 1 30"},
      {"prolonged here, and shortened there",
       {{"expiryTime", Now + 5 * day}},
       {"ann", 0, 0, true, 100, Now + 2 * day, 30},
       "1 100 5 30"},
      {"another quota on each side", {{"totalGB", 500}}, {"ann", 0, 0, true, 200, soon, 30}, "1 500 1 30"},
      {"another renewal on each side", {{"reset", 10}}, {"ann", 0, 0, true, 100, soon, 20}, "1 100 1 10"},
  };
  for (const auto& [story, here, there, after] : cases) {
    EXPECT_EQ(merge({reported("web", 443, {{"ann", 0, 0, true, 100, soon, 30}})}), "") << story;
    changeHere("ann", here);
    EXPECT_EQ(merge({reported("web", 443, {there})}), "") << story;
    EXPECT_EQ(column(fmt::format("SELECT CASE WHEN enable THEN 1 ELSE 0 END || ' ' || total_gb || ' ' || "
                                 "((expiry_time - {}) / {}) || ' ' || reset FROM clients",
                                 Now, day)),
              after)
        << story;
    clean();
    EXPECT_EQ(merge({reported("other", 444, {})}), "") << story;
    for (const char* table : {"clients", "client_traffics", "node_client_traffics"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table))) << story;
  }
}

TEST_P(MergeTest, EachPanelHasCommentsOfItsOwn) {
  const auto report = [](const char* comment) {
    Inbound inbound = reported("web", 443, {{"ann"}});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& client) {
      client["comment"] = comment;
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return std::vector{inbound};
  };
  EXPECT_EQ(merge(report("pays late")), "");
  changeHere("ann", {{"comment", "from Ghent"}});
  clean();
  EXPECT_EQ(merge(report("pays at once")), "");
  EXPECT_EQ(column("SELECT comment FROM clients"), "from Ghent");
  EXPECT_FALSE(isDirty()) << "the node keeps its own";
}

TEST_P(MergeTest, AClientThatWasRenamedOnOneSideIsNotDoubled) {
  const auto settings = [](const std::vector<std::string>& emails, const std::string& comment,
                           UnixMs changedAt = 0) {
    Inbound inbound = reported("web", 443, {{"ann"}});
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
  const auto there = [&](const std::vector<std::string>& emails, const std::string& remark,
                         UnixMs changedAt = 0) {
    Inbound inbound = reported("web", 443, {{"ann"}});
    inbound.Remark = remark;
    inbound.Settings.Text = settings(emails, remark, changedAt).Text();
    for (const std::string& email : emails) inbound.ClientStats.push_back({.Enable = true, .Email = email});
    return std::vector{inbound};
  };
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
       {Case{{}, "bobby", "bob", 0, "ann bobby"}, Case{{}, "bob", "robert", 5, "ann robert"},
        Case{{"bob"}, "bob", "robert", 0, "ann robert"}}) {
    EXPECT_EQ(merge(there(before, "")), "");
    const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
    ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
      const SettingsDocument changed = settings({here}, "changed here");
      TRY(store::SetInboundSettings(write, id, changed.Text()));
      TRY(store::AddClientStats(write, id, {{.Email = here, .Enable = true}}));
      TRY(tables_->SyncInbound(write, id, changed));
      return store::MarkNodeDirty(write, node_->Node().Id);
    }));
    EXPECT_EQ(merge(there({thereNow}, "changed there", changedThere)), "");
    EXPECT_EQ(
        column("SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id ORDER BY email"),
        after);
    clean();
    ASSERT_TRUE(Database().Execute("DELETE FROM client_traffics WHERE email <> 'ann'"));
    EXPECT_EQ(merge(there({}, "")), "");
    ASSERT_TRUE(Database().Execute("DELETE FROM clients WHERE email <> 'ann'"));
  }
}

TEST_P(MergeTest, AnEditReachesAClientThatTheNodeHasRenamed) {
  const auto named = [](const std::string& email) {
    Inbound inbound = reported("web", 443, {{email}});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([](json::object& entry) {
      entry["id"] = "u";
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return inbound;
  };
  EXPECT_EQ(merge({named("bob")}), "");
  changeHere("bob", {{"totalGB", 700}});
  EXPECT_EQ(merge({named("robert")}), "");
  EXPECT_EQ(renamed_, "bob to robert") << "on all inbounds";
  EXPECT_EQ(column("SELECT email || total_gb FROM clients WHERE sync_orphaned_at = 0"), "robert700");
  EXPECT_EQ(column("SELECT total FROM client_traffics WHERE email = 'robert'"), "700");
}

TEST_P(MergeTest, AResetByAnotherMasterCountsHereToo) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 400, 0, true, 500}, {"bob", 500, 0, false, 500}})}), "");
  clean();
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = up + 30 WHERE email = 'ann'"));
  const std::string before = row("ann");
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 5, 1, true, 500}, {"bob", 2, 0, true, 500}})}), "");
  EXPECT_EQ(before + " " + row("ann"), "430/0 35/1") << "what she has used here stays";
  EXPECT_EQ(row("bob"), "2/0");
  EXPECT_EQ(column("SELECT email FROM clients WHERE enable ORDER BY email"), "ann bob");
}

TEST_P(MergeTest, WhoeverAnotherMasterResetsIsServedAgainOnEveryInbound) {
  EXPECT_EQ(merge({reported("web", 443, {{"bob", 1, 0, true, 500}})}), "");
  addLocal("here", "bob", 500);
  EXPECT_EQ(merge({reported("web", 443, {{"bob", 500, 0, false, 500}})}), "");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    changes::TrafficBatch batch;
    TRY(changes::DisableInvalidClients(write, batch));
    return batch.Store(write);
  }));
  const auto shut = [&] {
    return column("SELECT tag FROM inbounds WHERE settings LIKE '%\"enable\": false%' ORDER BY tag");
  };
  EXPECT_EQ(shut(), "here web");
  clean();
  EXPECT_EQ(merge({reported("web", 443, {{"bob", 2, 0, true, 500}})}), "");
  EXPECT_EQ(shut(), "");
}

TEST_P(MergeTest, WhatBecameOfADeletedClientDoesNotConcernTheOneThatHasItsEmailNow) {
  const auto with = [](Inbound inbound, const char* who) {
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      entry["id"] = entry["subId"] = who;
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return inbound;
  };
  EXPECT_EQ(merge({with(reported("web", 443, {{"ann", 50, 0, true, 100}}), "old")}), "");
  const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    const auto settings =
        SettingsDocument::Parse(with(reported("web", 443, {{"ann", 0, 0, true, 100}}), "new").Settings.Text)
            .value();
    TRY(store::DeleteClientRecords(write, TRY(db::Find<ClientRecord>(write, "")),
                                   store::TrafficData::Deleted));
    TRY(store::SetInboundSettings(write, id, settings.Text()));
    TRY(store::AddClientStats(write, id, TRY(settings.Clients())));
    TRY(tables_->SyncInbound(write, id, settings));
    return store::MarkNodeDirty(write, node_->Node().Id);
  }));
  EXPECT_EQ(merge({with(reported("web", 443, {{"ann", 100, 0, false, 100}}), "old")}), "");
  EXPECT_EQ(merge({with(reported("web", 443, {{"ann", 130, 0, false, 100}}), "old")}), "");
  EXPECT_EQ(column("SELECT sub_id FROM clients WHERE enable"), "new");
  EXPECT_EQ(row("ann"), "0/0");
}

TEST_P(MergeTest, ARenewalThatTheNodeMadeWhileItWasAwayIsKept) {
  const UnixMs next = Now + 30 * day;
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 50, 49, true, 100, Now - 1, 30}})}), "");
  const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
  Now += 60'000;
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    changes::TrafficBatch batch;
    TRY(changes::DisableInvalidClients(write, batch));
    return batch.Store(write);
  }));
  EXPECT_EQ(column("SELECT email FROM clients WHERE enable"), "") << "nobody has heard of the renewal";
  EXPECT_TRUE(isDirty());
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 3, 4, true, 100, next, 30, 1}})}), "");
  EXPECT_EQ(column("SELECT expiry_time FROM clients WHERE enable"), std::to_string(next));
  EXPECT_EQ(row("ann"), "3/4");
  EXPECT_TRUE(store::GetInbound(Database(), id)->Settings.Text.contains(std::to_string(next)))
      << "or the next push would undo it";
}

TEST_P(MergeTest, AllThatANodeCountsAfterItsRenewalIsCharged) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 50, 0, true, 0, Now - 1, 30}})}), "");
  // Another node of the client was faster.
  const UnixMs next = Now + 30 * day;
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 1, expiry_time = ?", next));
  agrees_ = false;
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 150, 0, true, 0, next, 30, 1}})}), "");
  EXPECT_EQ(row("ann"), "151/0");
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 160, 0, true, 0, next, 30, 1}})}), "");
  EXPECT_EQ(row("ann"), "161/0");
}

TEST_P(MergeTest, AfterTheImportOfAnOlderBackupNewerClientsKeepWhatTheyHaveUsed) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 100, 0}})}), "");
  ASSERT_TRUE(Writer().Run(store::AdoptNodesAnew));
  const std::vector<Inbound> report{reported("web", 443, {{"ann", 120, 0}, {"today", 500, 7}})};
  for (int i = 0; i < 2; ++i) EXPECT_EQ(merge(report), "");
  EXPECT_EQ(row("ann") + " " + row("today"), "120/0 500/7");
}

TEST_P(MergeTest, NothingIsTakenOverFromANodeThatHasRestoredABackup) {
  EXPECT_EQ(
      merge({reported("web", 443, {{"ann", 9, 0, true, 700}, {"today"}}), reported("late", 444, {{"bob"}})}),
      "");
  const auto note = [&](const std::string& id) {
    return Writer()
        .Run([&](store::Write& write) { return store::NoteNodeData(write, node_->Node().Id, id); })
        .value();
  };
  EXPECT_FALSE(note("today's")) << "nothing is known of earlier data";
  EXPECT_FALSE(note("today's"));
  EXPECT_TRUE(note("yesterday's"));
  EXPECT_TRUE(isDirty());
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 5, 0, true, 100}, {"old"}})}), "");
  EXPECT_EQ(column("SELECT tag FROM inbounds ORDER BY id"), "web late");
  EXPECT_EQ(column("SELECT email || total_gb FROM clients WHERE sync_orphaned_at = 0 ORDER BY email"),
            "ann700 bob0 today0");
}

TEST_P(MergeTest, AnInboundThatWasMovedOnTheNodeStaysItselfWhateverIsPendingHere) {
  EXPECT_EQ(merge({reported("in-1-tcp", 1, {{"ann"}})}), "");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET remark = 'here', total = 5"));
  markDirty();
  Inbound moved = reported("in-2-tcp", 2, {{"ann"}});
  moved.Id = 1;
  moved.Remark = "there";
  EXPECT_EQ(merge({moved}), "");
  EXPECT_EQ(column("SELECT tag || port || remark || total FROM inbounds"), "in-1-tcp2here5");
  clean();
  EXPECT_EQ(merge({moved}), "");
  EXPECT_EQ(column("SELECT tag || port || remark || total FROM inbounds"), "in-1-tcp2there0");
  EXPECT_EQ(column("SELECT tag || ' ' || tag_here FROM node_seen_inbounds"), "in-2-tcp in-1-tcp")
      << "or a push would change it back";
}

TEST_P(MergeTest, ANewTagReachesTheNodeUnlessThatHasChangedItsOwnToo) {
  struct Case {
    const char* There;
    const char* After;
  };
  for (const auto& [there, after] : {Case{"web", "ours"}, Case{"theirs", "theirs"}}) {
    EXPECT_EQ(merge({reported("web", 443, {})}), "");
    ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = 'ours'"));
    markDirty();
    for (int i = 0; i < 2; ++i) EXPECT_EQ(merge({reported(there, 443, {})}), "");
    const std::int64_t id = Database().Query<std::int64_t>("SELECT id FROM inbounds").value().front();
    const auto seen = store::SeenInbounds(Database(), node_->Node().Id).value();
    EXPECT_EQ(nodes::WantedTag(node_->Node().Id, seen, {.Id = id, .Tag = "ours"}, there), after);
    clean();
    for (const char* table : {"inbounds", "node_seen_inbounds"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table)));
  }
}

TEST_P(MergeTest, WhatIsReachedByTwoWaysIsTakenOverAndChargedOnce) {
  const auto above = addNode("above");
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 5, 0}})}), "");
  // The other node leads this one, too.
  Inbound below = reported("web", 443, {{"ann", 5, 0}});
  below.OriginNodeGuid = "far-guid";
  const auto report = [&](std::int64_t up) {
    below.ClientStats.front().Up = up;
    return std::vector{below, reported("own", 444, {{"bob", up, 0}})};
  };
  for (const std::int64_t up : {5, 500, 5000}) EXPECT_EQ(merge(*above, report(up)), "");
  EXPECT_EQ(column("SELECT tag FROM inbounds ORDER BY tag"), "own web");
  EXPECT_EQ(row("ann") + " " + row("bob"), "5/0 5000/0");
  EXPECT_FALSE(isDirty());
}

TEST_P(MergeTest, WhatAClientHadUsedBeforeHeWasImportedOnTheNodeIsNotChargedForIt) {
  for (const char* email : {"ann", "old", "again"}) addLocal(email, email);
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 9"));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = email"));
  const auto report = [&](const There& again, std::int64_t more) {
    Inbound inbound = reported("web", 443,
                               {{.Email = "bob", .RowId = 1},
                                again,
                                {.Email = "ann", .Up = 9 + more, .RowId = -1},
                                {.Email = "old", .Up = 9 + more, .RowId = 3},  // an older node doesn't tell
                                {.Email = "eve", .Up = 5 + more, .RowId = -2}});
    for (ClientTraffic& client : inbound.ClientStats) client.SubId = client.Email;
    return std::vector{inbound};
  };
  agrees_ = false;  // their entries lack what their subscriptions are called
  Inbound before = reported("web", 443, {{.Email = "bob", .RowId = 1}, {.Email = "again", .RowId = 2}});
  before.ClientStats.back().SubId = "again";
  EXPECT_EQ(merge({before}), "");
  const There again{.Email = "again", .Up = 9, .RowId = -3};  // was deleted there meanwhile
  for (int i = 0; i < 2; ++i) EXPECT_EQ(merge(report(again, 0)), "");
  EXPECT_EQ(row("ann") + " " + row("old") + " " + row("again") + " " + row("eve"), "9/0 9/0 9/0 5/0");
  EXPECT_EQ(merge(report(again, 1)), "");
  EXPECT_EQ(row("ann") + " " + row("old") + " " + row("again") + " " + row("eve"), "10/0 10/0 9/0 6/0");
}

TEST_P(MergeTest, ClientsOfAVanishedInboundKeepTheirUsageUntilTheyAreDeleted) {
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 70, 0}}), reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(merge({reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(row("ann"), "70/0");
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 2, 0}}), reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(merge({reported("web", 443, {{"ann", 5, 0}}), reported("next", 444, {{"bob"}})}), "");
  EXPECT_EQ(row("ann"), "73/0") << "the node has made it anew";
}

TEST_ON_BOTH_ENGINES(MergeTest);

}  // namespace
