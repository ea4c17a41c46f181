/*
 * Checks that the records and the database tables agree, and that store::PrepareSchema can create,
 * repeat and upgrade those tables. The RecordsTest cases need no database: they compare the number
 * of a struct's members with the lines of its Fields(). The SchemaTest cases run on each engine,
 * start from Fresh() and prepare the schema before they use records, some of them after laying out
 * older tables by hand. A failed preparation has to leave the database as it was.
 */
#include "store/schema/tables.h"

#include "db/schema.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/earlier.h"
#include "model/inbounds/hosts.h"
#include "model/inbounds/inbound.h"
#include "model/node.h"
#include "model/node_notes.h"
#include "model/outbound_subscription.h"
#include "model/panel/rows.h"
#include "model/panel/users.h"
#include "model/traffic/client.h"
#include "model/traffic/ips.h"
#include "model/traffic/rows.h"
#include "support/database_fixture.h"
#include "support/members.h"

namespace {

class SchemaTest : public test::DatabaseTest {};

// How many members have no line in Fields(), by table.
template <class... Records>
std::map<std::string, std::size_t> forgotten() {
  // The pack expands to one entry for each record. The difference is unsigned, so a record with
  // more lines than members gives a huge number instead of a negative one, and still isn't 0.
  return {{Records::Table, test::MembersOf<Records>() - Records::Fields().size()}...};
}

// A part that is a struct of its own counts as one member of the record, while Fields() lists what
// is inside it. With a part of 5 members the difference is 1 - 5 = -4, and adding 5 - 1 = 4 brings
// it back to 0; the wrap-around of the unsigned numbers cancels out. A record that gets another
// such part needs another correction here.
TEST(RecordsTest, EveryMemberHasItsLineInFields) {
  auto members =
      forgotten<User, Setting, Inbound, ClientInbound, ClientTraffic, ClientGroup, ClientHwid,
                ClientExternalLink, InboundClientIps, InboundFallback, Host, HostTombstone, SubBalancer,
                OutboundTraffics, OutboundSubscription, Node, NodeClientTraffic, NodeClientIp,
                ClientGlobalTraffic, NodePendingReset, PendingInboundReset, SeenInbound, SyncMark, ApiToken,
                HistoryOfSeeders, TrafficReceipt, MadeChange, EarlierInbound>();
  // Entered by hand because the template list has no record for this table; without an entry the
  // ASSERT below would stop the test.
  members["clients"] = 0;  // see ClientTest
  // This member is counted but has no line in Fields(), so it is taken off by name. Any other
  // member left out still shows up as 1.
  members["client_traffics"] -= 1;  // TrafficID
  members["earlier_inbounds"] += test::MembersOf<ToldPeriod>() - 1;
  members["hosts"] += test::MembersOf<HostSettings>() - 1;
  members["nodes"] += test::MembersOf<NodeHealth>() - 1;
  for (const db::Table* table : store::Tables()) {
    // This has to come before the lookup: operator[] would add a 0 for an unknown table, and a new
    // table whose record nobody listed would pass.
    ASSERT_TRUE(members.contains(table->Name))
        << "the record of " << table->Name << " isn't in the list above";
    EXPECT_EQ(members[table->Name], 0) << table->Name;
  }
}

// NodeHeartbeat has a list of fields apart from Node's. A member added to NodeHealth needs a line
// in both, and the test above notices only the one missing from Node.
TEST(RecordsTest, WhatAProbeFindsIsStored) {
  EXPECT_EQ(NodeHeartbeat::Fields().size(), test::MembersOf<NodeHealth>() + 3)
      << "beside it are the node's id, its status and what is to blame";
}

TEST_P(SchemaTest, EveryTableTakesItsRecordsAndGivesTheirDefaults) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::PrepareSchema(database));
  ASSERT_TRUE(store::PrepareSchema(database));  // as at each start
  // The 28 records in the list of EveryMemberHasItsLineInFields and the clients make 29. A new
  // table changes this number.
  EXPECT_EQ(store::Tables().size(), 29U);
  // The columns' own defaults are those of a new record.
  for (const db::Table* table : store::Tables()) {
    ASSERT_TRUE(db::Insert(database, *table, table->Blank, "")) << table->Name;
    // For such a table a row with nothing but an id isn't tried. Its blank row stays in the
    // database and so appears in both dumps of each later table, which doesn't disturb the
    // comparison.
    if (table->GivenKey) continue;
    const std::vector<std::string> written = test::Dump(database);
    ASSERT_TRUE(database.Execute("DELETE FROM " + table->Name));
    // The id is the one that the first insert into the empty table got, so the two dumps can
    // differ only by the columns' defaults.
    ASSERT_TRUE(database.Execute("INSERT INTO " + table->Name + "(id) VALUES(1)")) << table->Name;
    EXPECT_EQ(test::Dump(database), written);
  }
}

// As when a maintenance command starts beside the panel.
TEST_P(SchemaTest, WaitsForNoWriteWhenNothingIsMissing) {
  if (GetParam() == test::Engine::Sqlite) GTEST_SKIP() << "its writers always take turns";
  db::Database database(Fresh());
  ASSERT_TRUE(store::PrepareSchema(database));
  // The inner transaction is begun on the database and not on the running handle, so that it meets
  // the locks of an insert that isn't committed yet.
  EXPECT_TRUE(database.Transaction([&](db::Handle& running) -> Result<void> {
    TRY(db::Insert(running, Inbound()));
    return database.Transaction([](db::Handle& starting) -> Result<void> {
      // PostgreSQL reads the bare number as milliseconds. Altering the table would need a lock
      // that the open insert blocks, and the outer transaction can't end before the inner one
      // returns; the timeout turns that endless wait into an error.
      TRY(starting.Execute("SET LOCAL lock_timeout = 1"));
      return db::PrepareTables(starting, std::array{&db::TableOf<Inbound>()});
    });
  }));
}

TEST_P(SchemaTest, KeepsPairsUnique) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::PrepareSchema(database));
  const NodePendingReset reset{.NodeId = 1, .Email = "a"};
  ASSERT_TRUE(db::Insert(database, reset));
  ASSERT_TRUE(db::Insert(database, NodePendingReset{.NodeId = 2, .Email = "a"}));
  // The same breach is met in two ways: a plain insert gives an error that callers can tell by its
  // kind, while the one with a conflict clause succeeds and reports 0 rows.
  const auto again = db::Insert(database, reset);
  EXPECT_TRUE(!again && again.error().Is(db::UniqueViolation));
  EXPECT_EQ(db::Insert(database, reset, "ON CONFLICT DO NOTHING"), 0);

  const std::vector<ClientInbound> links = {{.ClientId = 1, .InboundId = 2}, {.ClientId = 1, .InboundId = 3}};
  EXPECT_EQ(db::InsertAll(database, links), 2);
  EXPECT_FALSE(db::InsertAll(database, links));
}

// The old tables lack most columns and hold nulls in some they have. Preparing them must add what
// is missing with its default, such as 600 for the interval, and fill the nulls of "up" and
// "enable", yet leave the null of node_id, which has a meaning.
TEST_P(SchemaTest, BringsAnOlderDatabaseUpToDate) {
  db::Database database(Fresh());
  for (const char* sql : {
           "CREATE TABLE outbound_subscriptions(id INTEGER PRIMARY KEY, url TEXT, enabled BOOLEAN)",
           "INSERT INTO outbound_subscriptions(id, url) VALUES(3, 'u')",
           "CREATE TABLE client_traffics(id INTEGER PRIMARY KEY, email TEXT, up BIGINT, all_time BIGINT)",
           "INSERT INTO client_traffics(id, email, all_time) VALUES(1, 'a', 9)",
           "CREATE TABLE client_external_links(id INTEGER PRIMARY KEY, value TEXT, enable BOOLEAN)",
           "INSERT INTO client_external_links(id, value) VALUES(1, 'v')",
           "CREATE TABLE inbounds(id INTEGER PRIMARY KEY, tag TEXT, node_id BIGINT)",
           "INSERT INTO inbounds(id, tag) VALUES(1, 't')",
       })
    ASSERT_TRUE(database.Execute(sql)) << sql;
  const auto prepared = store::PrepareSchema(database);
  ASSERT_TRUE(prepared) << prepared.error().Text;

  const auto subscription = db::First<OutboundSubscription>(database, "WHERE id = 3");
  ASSERT_TRUE(subscription);
  EXPECT_EQ(subscription->UpdateInterval, 600);
  EXPECT_EQ(subscription->UserAgent, "");
  // A null counter would take no traffic, and a null node means this panel.
  EXPECT_EQ(database.Query<std::optional<int>>("SELECT up FROM client_traffics")->at(0), 0);
  EXPECT_FALSE(db::First<Inbound>(database, "")->NodeID);
  EXPECT_TRUE(db::First<ClientExternalLink>(database, "")->Enable);

  // A column that no record knows survives the preparation, and records are read in spite of it.
  // Dropping it twice succeeds, so a step that does so can be repeated.
  EXPECT_EQ(db::HasColumn(database, "client_traffics", "all_time"), true);
  ASSERT_TRUE(db::First<ClientTraffic>(database, ""));
  ASSERT_TRUE(db::DropColumn(database, "client_traffics", "all_time"));
  ASSERT_TRUE(db::DropColumn(database, "client_traffics", "all_time"));
  EXPECT_EQ(db::HasColumn(database, "client_traffics", "all_time"), false);
  EXPECT_TRUE(db::First<ClientTraffic>(database, ""));
}

TEST_P(SchemaTest, TurnsNumbersIntoFlags) {
  db::Database database(Fresh());
  ASSERT_TRUE(database.Execute(
      "CREATE TABLE outbound_subscriptions(id INTEGER PRIMARY KEY, enabled NUMERIC DEFAULT 1)"));
  ASSERT_TRUE(database.Execute("INSERT INTO outbound_subscriptions VALUES(1, 1), (2, 0), (3, NULL)"));
  // The second run meets a column that is converted already and must leave it alone. Afterwards
  // row 1 is enabled, 0 and null are not, and row 4 shows that the default of 1 was carried over
  // as true.
  for (int run = 0; run < 2; ++run) {
    const auto prepared = store::PrepareSchema(database);
    ASSERT_TRUE(prepared) << prepared.error().Text;
  }
  ASSERT_TRUE(database.Execute("INSERT INTO outbound_subscriptions(id) VALUES(4)"));
  EXPECT_EQ(database.Query<int>("SELECT id FROM outbound_subscriptions WHERE enabled ORDER BY id"),
            (std::vector{1, 4}));
}

// Two nodes of the same name break the rule that names are unique, so the preparation fails at
// that table. That inbounds doesn't exist afterwards shows that nothing of the other tables was
// left behind.
TEST_P(SchemaTest, NamesTheTableThatFailsAndChangesNothing) {
  db::Database database(Fresh());
  ASSERT_TRUE(database.Execute("CREATE TABLE nodes(id INTEGER PRIMARY KEY, name TEXT)"));
  ASSERT_TRUE(database.Execute("INSERT INTO nodes(id, name) VALUES(1, 'a'), (2, 'a')"));
  const auto prepared = store::PrepareSchema(database);
  ASSERT_FALSE(prepared);
  EXPECT_TRUE(prepared.error().Text.starts_with("table nodes: ")) << prepared.error().Text;
  EXPECT_EQ(db::HasTable(database, "inbounds"), false);
}

TEST_ON_BOTH_ENGINES(SchemaTest);

}  // namespace
