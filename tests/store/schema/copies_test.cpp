/*
 * Copies panel databases between SQLite and PostgreSQL and compares dumps of all rows. One helper
 * fills a database with values that are hard to carry; the rows then go to PostgreSQL and come
 * back both by direct export and through an archive. Other tests break single values to see that a
 * failed copy changes nothing, and feed in old files with untyped columns. Tests on the fixture
 * need a PostgreSQL server named by the environment and are skipped without one; the check of
 * SQLite files at the end runs anywhere.
 */
#include "store/schema/copies.h"

#include <filesystem>

#include <gmock/gmock.h>

#include "db/postgres_tools.h"
#include "db/schema.h"
#include "db/sqlite_files.h"
#include "model/clients/record.h"
#include "model/inbounds/hosts.h"
#include "model/inbounds/inbound.h"
#include "model/panel/users.h"
#include "model/traffic/client.h"
#include "store/schema/tables.h"
#include "support/database_fixture.h"

namespace {

// Gives each test a folder and a PostgreSQL schema of its own. The schema carries the process id,
// so that test processes running side by side on one server don't meet.
class CopiesTest : public testing::Test {
 protected:
  void SetUp() override {
    const char* server = std::getenv("TEST_POSTGRES_DSN");
    if (!server) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
    // Replaces the X's of folder_ in place, so at() gives usable paths only from here on.
    ASSERT_TRUE(mkdtemp(folder_.data()));
    server_ = server;
    schema_ = fmt::format("copies_{}", getpid());
    ASSERT_TRUE(db::Database(db::Postgres(server_)).Execute("CREATE SCHEMA " + schema_));
    // Connections made with this DSN find and create their tables in the test's schema. The option
    // is appended after a space, so the server's DSN has to be in the key=value form and not a
    // URL.
    dsn_ = server_ + " options=-csearch_path=" + schema_;
  }
  void TearDown() override {
    // TearDown runs after a skip as well, and then there is nothing to remove.
    if (schema_.empty()) return;
    std::filesystem::remove_all(folder_);
    EXPECT_TRUE(db::Database(db::Postgres(server_)).Execute("DROP SCHEMA " + schema_ + " CASCADE"));
  }

  std::string at(const char* name) const { return folder_ + "/" + name; }

  std::string folder_ = testing::TempDir() + "copies-XXXXXX";
  std::string server_;
  std::string schema_;
  std::string dsn_;
};

// A failed assertion only returns from this function; the calling test goes on.
void fill(db::Database& database) {
  ASSERT_TRUE(store::PrepareSchema(database));
  // One blank row for each table, so that none is empty when copied. These take id 1, which is why
  // the rows added below are "row 2" in the error messages.
  for (const db::Table* table : store::Tables()) ASSERT_TRUE(db::Insert(database, *table, table->Blank, ""));
  // Quotes, a line break, a tab and \N, which means NULL in PostgreSQL's COPY format, must arrive
  // as plain text. The odd space in the JSON shows whether it was rewritten on the way.
  ASSERT_TRUE(
      db::Insert(database, Inbound{.Settings = {"{\"clients\": [] }"}, .Tag = "ü'\"\n\t\\N", .NodeID = 7}));
  // The total is close to the largest 64-bit integer, about 9.22e18, and would lose digits in most
  // cases if it went through a double.
  ASSERT_TRUE(db::Insert(database, ClientRecord{.Email = "e",
                                                .ClientHostRuleIds = std::vector<std::int64_t>{3},
                                                .TotalGB = 9'000'000'000'000'000'000,
                                                .Enable = false}));
  ASSERT_TRUE(db::Insert(database, SubBalancer{.InboundIds = {1, 2}, .MemberWeights = {{1, 0.1}}}));
  ASSERT_TRUE(db::Insert(database, Host{{.Tags = {"a", "b"}}}));
  // Keeps id 50 taken although no such host exists, so the next host must get 51.
  ASSERT_TRUE(db::Insert(database, HostTombstone{.HostId = 50}));
  // There is only the blank row here, so the ids can't collide.
  ASSERT_TRUE(database.Execute("UPDATE client_traffics SET id = -3"));
  std::vector<User> users(450);
  for (std::size_t i = 0; i < users.size(); ++i) users[i].Username = std::to_string(i);
  ASSERT_TRUE(db::InsertAll(database, users));
}

TEST_F(CopiesTest, CarryEveryRowToPostgresAndBack) {
  db::Database sqlite(db::Sqlite(at("a.db")));
  fill(sqlite);
  const std::vector<std::string> rows = test::Dump(sqlite);
  // Closed first, so that the copy starts from a file nobody else is writing to.
  ASSERT_TRUE(sqlite.Close());

  db::Database postgres(db::Postgres(dsn_));
  ASSERT_TRUE(store::PrepareSchema(postgres));
  // Must be gone after the migration, which replaces rows and doesn't add to them. The comparison
  // of dumps below would show it.
  ASSERT_TRUE(db::Insert(postgres, User{.Username = "replaced"}));
  ASSERT_TRUE(store::PrepareSQLiteForMigration(at("a.db")));
  const auto migrated = store::MigrateData(at("a.db"), dsn_);
  ASSERT_TRUE(migrated) << migrated.error().Text;
  // Rows are copied with their ids, which doesn't move PostgreSQL's sequences. If the migration
  // didn't set them, this insert would ask for an id in use.
  ASSERT_TRUE(db::Insert(postgres, User{.Username = "new"}));  // its id is free
  // Removed again, or the exports would have a row more than the source.
  ASSERT_TRUE(postgres.Execute("DELETE FROM users WHERE username = 'new'"));

  // The folder "new" doesn't exist yet; the export has to make it.
  const auto exported = store::ExportPostgresToSQLite(dsn_, at("new/b.db"));
  ASSERT_TRUE(exported) << exported.error().Text;
  // With no write-ahead log beside it, the file is complete and can be moved alone.
  EXPECT_FALSE(std::filesystem::exists(at("new/b.db-wal")));
  db::Database back(db::Sqlite(at("new/b.db")));
  EXPECT_EQ(test::Dump(back), rows);

  ASSERT_TRUE(db::DumpPostgres({}, dsn_, at("archive")));
  // Works from the archive without a DSN, so it has to be told the schema whose tables it should
  // take.
  const auto converted = store::ConvertPostgresArchive(at("archive"), schema_, at("c.db"));
  ASSERT_TRUE(converted) << converted.error().Text;
  db::Database unpacked(db::Sqlite(at("c.db")));
  EXPECT_EQ(test::Dump(unpacked), rows);

  // Clients may still name a deleted host.
  for (db::Database* database : {&postgres, &back, &unpacked})
    EXPECT_EQ(db::Insert(*database, Host()), 51) << database->IsPostgres();
  // Only imported clients have negative ids.
  for (db::Database* database : {&postgres, &back, &unpacked})
    EXPECT_GT(db::Insert(*database, ClientTraffic{.Email = "new"}).value(), 0) << database->IsPostgres();
}

TEST_F(CopiesTest, AFailedMigrationLeavesTheOldRows) {
  db::Database postgres(db::Postgres(dsn_));
  ASSERT_TRUE(store::PrepareSchema(postgres));
  ASSERT_TRUE(db::Insert(postgres, User{.Username = "old"}));
  const std::vector<std::string> before = test::Dump(postgres);

  db::Database sqlite(db::Sqlite(at("a.db")));
  fill(sqlite);
  // SQLite stores text even in a column declared as a number; PostgreSQL does not.
  ASSERT_TRUE(sqlite.Execute("UPDATE sub_balancers SET sort_order = 'first' WHERE id = 2"));
  ASSERT_TRUE(sqlite.Close());
  const auto migrated = store::MigrateData(at("a.db"), dsn_);
  ASSERT_FALSE(migrated);
  EXPECT_EQ(migrated.error().Text, "table sub_balancers, row 2, column sort_order: unusable value");
  sqlite.Reopen();
  // A lone 0xFF is not valid UTF-8. The bad sort_order is still in the file, but inbounds is read
  // earlier and so is reported.
  ASSERT_TRUE(sqlite.Execute("UPDATE inbounds SET remark = ? WHERE id = 2", "\xFF"));
  EXPECT_EQ(store::MigrateData(at("a.db"), dsn_).error().Text,
            "table inbounds, row 2, column remark: unusable value");
  // Both migrations failed partway, and the old rows are all still there.
  EXPECT_EQ(test::Dump(postgres), before);
  EXPECT_TRUE(db::Insert(postgres, User{.Username = "next"}));

  EXPECT_THAT(store::MigrateData(at("nowhere"), dsn_).error().Text,
              testing::StartsWith("source sqlite not found at " + at("nowhere") + ": "));
  EXPECT_EQ(store::MigrateData(at("a.db"), "").error().Text, "destination DSN is required");
  EXPECT_EQ(store::ExportPostgresToSQLite("", at("b.db")).error().Text, "source DSN is required");
  EXPECT_THAT(store::ExportPostgresToSQLite("port=1", at("b.db")).error().Text,
              testing::StartsWith("open postgres source: "));
}

TEST_F(CopiesTest, TakesOldFilesWithLooseTypes) {
  {
    db::Database old(db::Sqlite(at("old.db")));
    // Columns without a type keep each value just as it was written: here a number may be text, a
    // real or NULL.
    for (const char* sql : {
             "CREATE TABLE users(id INTEGER PRIMARY KEY, username TEXT)",
             "CREATE TABLE settings(id INTEGER PRIMARY KEY, key TEXT, value TEXT)",
             "CREATE TABLE inbounds(id INTEGER PRIMARY KEY, tag TEXT, enable, port, up, total)",
             "INSERT INTO inbounds VALUES(1, 'a', 'true', '443', NULL, 5.0), (2, 'b', 0, 80.0, 7, '')",
         })
      ASSERT_TRUE(old.Execute(sql)) << sql;
  }
  EXPECT_FALSE(store::MigrateData(at("old.db"), dsn_));  // "" is no number
  db::Database old(db::Sqlite(at("old.db")));
  ASSERT_TRUE(old.Execute("UPDATE inbounds SET total = 0 WHERE id = 2"));
  ASSERT_TRUE(old.Close());
  // Adds what the old file lacks, so that the migration finds the current tables and columns.
  ASSERT_TRUE(store::PrepareSQLiteForMigration(at("old.db")));
  const auto migrated = store::MigrateData(at("old.db"), dsn_);
  ASSERT_TRUE(migrated) << migrated.error().Text;
  db::Database postgres(db::Postgres(dsn_));
  const auto inbounds = db::Find<Inbound>(postgres, "ORDER BY id").value();
  ASSERT_EQ(inbounds.size(), 2U);
  EXPECT_TRUE(inbounds[0].Enable);
  EXPECT_FALSE(inbounds[1].Enable);
  EXPECT_EQ(inbounds[0].Port, 443);
  EXPECT_EQ(inbounds[1].Port, 80);
  // NULL becomes 0, as the 5.0 below becomes 5 and the text '443' above a number.
  EXPECT_EQ(inbounds[0].Up, 0);
  EXPECT_EQ(inbounds[0].Total, 5);
  // The old table had no such column, so the value is the default.
  EXPECT_EQ(inbounds[0].TrafficReset, "never");
}

TEST(PrepareSQLiteForMigrationTest, TakesOnlyDatabasesOfAPanel) {
  std::string folder = testing::TempDir() + "prepare-XXXXXX";
  ASSERT_TRUE(mkdtemp(folder.data()));
  const std::string path = folder + "/a.db";
  EXPECT_FALSE(store::PrepareSQLiteForMigration(path));
  // The tables are made in the order in which they are asked for, so each round misses exactly the
  // next one.
  for (const char* table : {"users", "settings", "inbounds"}) {
    db::Database database(db::Sqlite(path));
    // Opens the connection, and with it creates the file, before the check looks for it.
    ASSERT_TRUE(database.Execute("SELECT 1"));
    EXPECT_EQ(store::PrepareSQLiteForMigration(path).error().Text,
              fmt::format("not a korvo panel database: required table \"{}\" is missing", table));
    ASSERT_TRUE(database.Execute(fmt::format("CREATE TABLE {}(id INTEGER PRIMARY KEY)", table)));
  }
  const auto prepared = store::PrepareSQLiteForMigration(path);
  ASSERT_TRUE(prepared) << prepared.error().Text;
  EXPECT_FALSE(std::filesystem::exists(path + "-wal"));
  db::Database database(db::Sqlite(path));
  // The table was made with an id only. Reading whole inbounds works because the preparation has
  // added the other columns.
  EXPECT_TRUE(db::Find<Inbound>(database, ""));
  std::filesystem::remove_all(folder);
}

}  // namespace
