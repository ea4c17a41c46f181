#include "db/database.h"

#include <filesystem>
#include <fstream>
#include <future>
#include <latch>
#include <numeric>
#include <thread>

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/process/environment.h"
#include "base/threads/errand.h"
#include "base/threads/parallel.h"
#include "base/threads/tasks.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "support/database_fixture.h"

namespace {

class DatabaseTest : public test::DatabaseTest {
 protected:
  // A table `samples` with a column `value`.
  db::Source withSamples(std::initializer_list<int> values = {}) {
    const db::Source source = Fresh();
    db::Database database(source);
    EXPECT_TRUE(database.Execute("CREATE TABLE samples(value BIGINT)"));
    for (const int value : values) EXPECT_TRUE(database.Execute("INSERT INTO samples VALUES(?)", value));
    return source;
  }
};

std::vector<int> valuesIn(db::Handle& handle) {
  const auto values = handle.Query<int>("SELECT value FROM samples ORDER BY value");
  EXPECT_TRUE(values) << values.error().Text;
  return values.value_or(std::vector<int>());
}

TEST_P(DatabaseTest, CountsChangedRowsOnly) {
  db::Database database(withSamples({1, 2, 3}));
  EXPECT_EQ(database.Execute("UPDATE samples SET value = value + 10 WHERE value > ?", 1), 2);
  EXPECT_EQ(database.Execute("SELECT value FROM samples"), 0);
  EXPECT_EQ(database.Execute("CREATE TABLE others(value BIGINT)"), 0);
  EXPECT_EQ(database.Execute("DELETE FROM samples"), 3);
  EXPECT_TRUE(database.Execute("VACUUM"));
  EXPECT_FALSE(database.Execute("DELETE FROM samples; DELETE FROM others"));
  EXPECT_FALSE(database.Execute("DELETE FROM samples WHERE value = ?"));
}

TEST_P(DatabaseTest, KeepsNothingOfATransactionThatFailsOrThrows) {
  db::Database database(withSamples());
  const auto insert = [](db::Handle& handle) { return handle.Execute("INSERT INTO samples VALUES(1)"); };
  EXPECT_FALSE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(insert(transaction));
    return Fail("no");
  }));
  EXPECT_THROW((void)database.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(insert(transaction));
    throw std::runtime_error("no");
  }),
               std::runtime_error);
  EXPECT_TRUE(valuesIn(database).empty());
}

TEST_P(DatabaseTest, ToleratesFailuresInsideASavepoint) {
  db::Database database(withSamples());
  EXPECT_TRUE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("INSERT INTO samples VALUES(1)"));
    const auto tolerated = db::Savepoint(transaction, [&]() -> Result<void> {
      TRY(transaction.Execute("INSERT INTO samples VALUES(2)"));
      TRY(transaction.Execute("INSERT INTO nowhere VALUES(3)"));
      return {};
    });
    EXPECT_FALSE(tolerated);
    TRY(transaction.Execute("INSERT INTO samples VALUES(4)"));
    return {};
  }));
  EXPECT_EQ(valuesIn(database), (std::vector{1, 4}));
}

// PostgreSQL tells only with a later statement that one of these has failed.
TEST_P(DatabaseTest, AStatementSentWithoutWaitingFailsItsTransaction) {
  db::Database database(withSamples());
  ASSERT_TRUE(database.Execute("CREATE UNIQUE INDEX once ON samples(value)"));
  for (const bool isLast : {true, false}) {
    const auto done = database.Transaction([&](db::Handle& transaction) -> Result<void> {
      TRY(db::Send(transaction, "INSERT INTO samples VALUES(?)", 1));
      TRY(transaction.Execute("INSERT INTO samples VALUES(?)", 2));
      TRY(db::Send(transaction, "INSERT INTO samples VALUES(?)", 1));
      TRY(db::Send(transaction, "INSERT INTO samples VALUES(?)", 3));
      return isLast ? Result<void>() : Fail("changed my mind");
    });
    ASSERT_FALSE(done);
    EXPECT_TRUE(!isLast || done.error().Is(db::UniqueViolation)) << done.error().Text;
    EXPECT_EQ(valuesIn(database), std::vector<int>());
  }

  EXPECT_TRUE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(db::Send(transaction, "INSERT INTO samples VALUES(?)", 1));
    EXPECT_FALSE(db::Savepoint(transaction, [&]() -> Result<void> {
      TRY(db::Send(transaction, "INSERT INTO samples VALUES(?)", 2));
      return db::Send(transaction, "INSERT INTO samples VALUES(?)", 1);
    }));
    return db::Send(transaction, "INSERT INTO samples VALUES(?)", 3);
  }));
  EXPECT_EQ(valuesIn(database), (std::vector{1, 3}));
}

TEST_P(DatabaseTest, ReportsACommitThatStoredNothing) {
  db::Database database(withSamples());
  const auto done = database.Transaction([&](db::Handle& transaction) -> Result<void> {
    (void)transaction.Execute("INSERT INTO nowhere VALUES(1)");  // swallowed without a savepoint
    (void)transaction.Execute("INSERT INTO samples VALUES(1)");
    return {};
  });
  EXPECT_EQ(done.has_value(), !valuesIn(database).empty());
}

TEST_P(DatabaseTest, SnapshotSeesOneState) {
  db::Database database(withSamples({1}));
  EXPECT_TRUE(database.Snapshot([&](db::Handle& snapshot) -> Result<void> {
    EXPECT_EQ(valuesIn(snapshot), std::vector{1});
    TRY(database.Execute("INSERT INTO samples VALUES(2)"));
    EXPECT_EQ(valuesIn(snapshot), std::vector{1});
    return {};
  }));
  EXPECT_EQ(valuesIn(database), (std::vector{1, 2}));
}

// Every transaction reads through the database while it is open, with all threads at once.
TEST_P(DatabaseTest, TransactionsLeaveAConnectionToStatements) {
  db::Source source = withSamples({1});
  source.MostConnections = 2;
  db::Database database(source);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 6; ++i)
    threads.emplace_back([&] {
      for (int turn = 0; turn < 10; ++turn)
        EXPECT_TRUE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
          TRY(transaction.Execute("UPDATE samples SET value = value + 1"));
          EXPECT_EQ(valuesIn(database).size(), 1U);
          return {};
        }));
    });
  threads.clear();
  EXPECT_EQ(valuesIn(database), std::vector{61});
}

TEST_P(DatabaseTest, ClosesTheConnectionsThatNobodyUsesButOne) {
  db::Source source = withSamples({1});
  int opened = 0;
  source.Open = [&, open = source.Open] { return ++opened, open(); };
  db::Database database(source);
  const auto useTwo = [&] {
    EXPECT_TRUE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
      EXPECT_EQ(valuesIn(transaction), valuesIn(database));
      database.CloseIdle();  // leaves the transaction alone
      return {};
    }));
  };
  useTwo();
  useTwo();
  EXPECT_EQ(opened, 2);
  database.CloseIdle();
  useTwo();
  EXPECT_EQ(opened, 3);
}

TEST_P(DatabaseTest, ALockHoldsUpNoPanelThatStops) {
  const db::Source source = withSamples({1});
  db::Database other(source), database(source);
  EXPECT_EQ(valuesIn(database), std::vector{1});
  database.EndWaits();
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_TRUE(other.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("UPDATE samples SET value = 2"));
    EXPECT_FALSE(database.Execute("UPDATE samples SET value = 3"));
    return {};
  }));
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(8)) << "as long as any other wait";
}

TEST_P(DatabaseTest, CloseWaitsForWhatRunsAndEverythingFailsAfterwards) {
  db::Database database(withSamples());
  std::latch inside(1);
  std::latch closing(1);
  std::jthread writer([&] {
    EXPECT_TRUE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
      inside.count_down();
      closing.wait();
      TRY(transaction.Execute("INSERT INTO samples VALUES(1)"));
      return {};
    }));
  });
  inside.wait();
  std::jthread closer([&] { EXPECT_TRUE(database.Close()); });
  while (database.Execute("SELECT 1")) std::this_thread::yield();  // until Close has begun
  closing.count_down();
  closer.join();
  writer.join();

  const auto closed = database.Execute("INSERT INTO samples VALUES(2)");
  ASSERT_FALSE(closed);
  EXPECT_EQ(closed.error().Text, "database is closed");
  EXPECT_TRUE(database.Close());
  database.Reopen();
  EXPECT_EQ(valuesIn(database), std::vector{1});
}

// Replaces the database on another thread, as an import does beside a request.
Result<void> replace(db::Database& database, db::Database::Replacement steps) {
  return std::async(std::launch::async, [&] { return database.Replace(steps); }).get();
}

TEST_P(DatabaseTest, WhoeverBeganBeforeAReplacementIsRefused) {
  db::Database database(withSamples());
  const auto insert = [&] { return database.Execute("INSERT INTO samples VALUES(1)"); };
  const auto refuses = [&] {
    const auto inserted = insert();
    return !inserted && inserted.error().Is(DatabaseReplaced);
  };
  {
    const Errand errand(database.UntilReplaced());
    EXPECT_FALSE(replace(database, {.Replace = [] { return Fail("the old one stays"); }}));
    EXPECT_TRUE(insert());
    const auto recreate = [&]() -> Result<void> {
      const Errand import(database.UntilReplaced());
      TRY(database.Replace({.Replace = [&]() -> Result<void> {
                              TRY(database.Execute("DROP TABLE samples"));
                              TRY(database.Execute("CREATE TABLE samples(value BIGINT)"));
                              return {};
                            },
                            .Forget = [&] { EXPECT_TRUE(insert()); }}));
      EXPECT_TRUE(insert());
      return {};
    };
    ASSERT_TRUE(std::async(std::launch::async, recreate).get());
    EXPECT_TRUE(refuses());
    EXPECT_FALSE(database.Transaction([](auto&) { return Result<void>(); }));
    RunParallel(3, 3, [&](std::size_t) { EXPECT_TRUE(refuses()); });
    Tasks().Start("of the same errand", [&](auto&) { EXPECT_TRUE(refuses()); });
  }
  EXPECT_TRUE(insert());
  EXPECT_EQ(valuesIn(database), std::vector({1, 1, 1}));
}

TEST_P(DatabaseTest, NobodyWaitsLongForAReplacementNorItForThem) {
  db::Database database(withSamples());
  std::promise<void> begun;
  std::promise<void> ends;
  std::jthread slow([&] {
    EXPECT_TRUE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
      begun.set_value();
      ends.get_future().wait();
      TRY(transaction.Execute("INSERT INTO samples VALUES(1)"));
      return {};
    }));
  });
  begun.get_future().wait();
  const auto refused = replace(database, {.Replace = [] { return Result<void>(); }, .Patience = {}});
  EXPECT_TRUE(refused.error().Text.contains("busy with a long change")) << refused.error().Text;
  EXPECT_TRUE(database.Execute("SELECT 1"));
  ends.set_value();
  slow.join();

  EXPECT_TRUE(replace(database, {.Replace = [&]() -> Result<void> {
                        std::jthread([&] {
                          EXPECT_TRUE(database.Execute("SELECT 1").error().Is(DatabaseReplaced));
                          EXPECT_TRUE(database.UntilReplaced().Ended());
                        }).join();
                        return {};
                      }}));
  EXPECT_EQ(valuesIn(database), std::vector{1});
}

TEST_P(DatabaseTest, AWriteThatWaitsAtTheServerDoesNotLandInTheNewTables) {
  if (GetParam() == test::Engine::Sqlite) GTEST_SKIP();
  const db::Source source = withSamples();
  db::Database database(source);
  database.EndWaits();  // or its write would wait for 10 s
  db::Database other(source);
  std::future<bool> isStored;
  const auto recreate = [&]() -> Result<void> {
    TRY(database.Execute("DROP TABLE samples"));
    TRY(database.Execute("CREATE TABLE samples(value BIGINT)"));
    return {};
  };
  const auto locked = other.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("LOCK TABLE samples"));
    isStored = std::async(std::launch::async, [&] {
      const Errand errand(database.UntilReplaced());
      return database.Execute("INSERT INTO samples VALUES(1)").has_value();
    });
    while (transaction.Query<int>("SELECT COUNT(*) FROM pg_locks WHERE NOT granted")->at(0) == 0)
      std::this_thread::yield();
    return replace(database, {.Replace = recreate});
  });
  EXPECT_FALSE(locked) << "its session was in the way, too";
  EXPECT_FALSE(isStored.get());
  EXPECT_EQ(valuesIn(database), std::vector<int>());
}

TEST_P(DatabaseTest, AReplacementLetsTheBackupOfAnotherProgramEnd) {
  if (GetParam() == test::Engine::Sqlite) GTEST_SKIP();
  const db::Source source = withSamples({1});
  db::Database database(source);
  db::Database backup(source);
  const auto finished = backup.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("SET LOCAL application_name = 'nightly backup'"));
    EXPECT_EQ(valuesIn(transaction), std::vector{1});
    const auto replaced = replace(database, {.Replace = [] { return Result<void>(); }, .Patience = {}});
    EXPECT_THAT(replaced.error().Text, testing::HasSubstr("in use by nightly backup (process "));
    EXPECT_TRUE(database.Execute("INSERT INTO samples VALUES(2)"));
    EXPECT_EQ(valuesIn(transaction), std::vector({1, 2}));
    return {};
  });
  EXPECT_TRUE(finished);
  EXPECT_TRUE(replace(database, {.Replace = [] { return Result<void>(); }}));
}

TEST_P(DatabaseTest, SavesExpressionsForBothEngines) {
  db::Database database(Fresh());
  ASSERT_TRUE(database.Execute("CREATE TABLE inbounds(id BIGINT, settings TEXT, up BIGINT)"));
  const char* settings[] = {
      R"({"clients":[{"email":"a\"b"},{"email":"c"},{"id":"no email"},"text",7]})",
      "",
      R"({"clients":"text"})",
      R"({"clients":null})",
      "{}",
  };
  for (int id = 0; const char* text : settings)
    ASSERT_TRUE(database.Execute("INSERT INTO inbounds VALUES(?, ?, 5)", id++, text));

  const auto emails = database.Query<std::optional<std::string>>(fmt::format(
      "SELECT {} {} WHERE {} IS NOT NULL", db::JSONFieldText(database, "client.value", "email"),
      db::JSONClientsFromInbound(database), db::JSONFieldText(database, "client.value", "email")));
  ASSERT_TRUE(emails) << emails.error().Text;
  EXPECT_THAT(*emails, testing::UnorderedElementsAre("a\"b", "c"));

  // One list, however long.
  std::vector<std::int64_t> ids(100'000);
  std::iota(ids.begin(), ids.end(), 1);
  EXPECT_EQ(
      database.Execute("UPDATE inbounds SET up = 6 WHERE " + db::InNumbers(database, "id"), db::List(ids)),
      4);
  EXPECT_EQ(database.Query<int>("SELECT id FROM inbounds WHERE " + db::In(database, "settings"),
                                db::List(std::vector<std::string>{settings[0], "x"})),
            std::vector{0});
  EXPECT_EQ(database.Execute("DELETE FROM inbounds WHERE " + db::In(database, "settings"),
                             db::List(std::vector<std::string>())),
            0);

  EXPECT_EQ(
      database.Query<int>("SELECT " + db::GreatestExpr(database, "id", "3") + " FROM inbounds ORDER BY id"),
      (std::vector{3, 3, 3, 3, 4}));
  EXPECT_TRUE(database.Query<int>("SELECT id FROM inbounds WHERE id = 1" + db::ForUpdate(database)));
}

TEST_P(DatabaseTest, RefusesTextsThatItWouldCutOff) {
  db::Database database(Fresh());
  ASSERT_TRUE(database.Execute("CREATE TABLE texts(value TEXT)"));
  const std::string text("a\0b", 3);
  if (database.Execute("INSERT INTO texts VALUES(?)", text))
    EXPECT_EQ(database.Query<std::string>("SELECT value FROM texts")->at(0), text);
  else EXPECT_TRUE(database.IsPostgres());
}

TEST_ON_BOTH_ENGINES(DatabaseTest);

class SqliteTest : public testing::Test {
 protected:
  SqliteTest() {
    EXPECT_TRUE(mkdtemp(folder_.data()));
    path_ = folder_ + "/data/panel.db";
  }
  ~SqliteTest() override { std::filesystem::remove_all(folder_); }

  std::string folder_ = testing::TempDir() + "sqlite-XXXXXX";
  std::string path_;
};

TEST_F(SqliteTest, KeepsItsFilesToTheOwner) {
  db::Database database(db::Sqlite(path_));
  ASSERT_TRUE(database.Execute("CREATE TABLE samples(value BIGINT)"));
  for (const char* companion : {"", "-wal", "-shm"}) {
    struct stat status {};
    ASSERT_EQ(stat((path_ + companion).c_str(), &status), 0) << companion;
    EXPECT_EQ(status.st_mode & 0777, 0600U) << companion;
  }
  // A closed database is one complete file.
  ASSERT_TRUE(database.Close());
  EXPECT_FALSE(std::filesystem::exists(path_ + "-wal"));
}

TEST_F(SqliteTest, LeavesAFileAloneThatIsNoDatabase) {
  const std::string text(5000, 'x');
  std::ofstream(folder_ + "/notes") << text;
  const auto opened =
      db::Database(db::Sqlite(folder_ + "/notes")).Execute("CREATE TABLE samples(value BIGINT)");
  ASSERT_FALSE(opened);
  EXPECT_EQ(opened.error().Text, fmt::format("open {}/notes: file is not a database", folder_));
  std::ifstream file(folder_ + "/notes");
  EXPECT_EQ(std::string((std::istreambuf_iterator<char>(file)), {}), text);
}

TEST_F(SqliteTest, RefusesStatementsInsideOthers) {
  db::Database database(db::Sqlite(path_));
  EXPECT_TRUE(database.Transaction([](db::Handle& transaction) -> Result<void> {
    const auto nested = [&](const db::Row&) { EXPECT_FALSE(transaction.Execute("SELECT 2")); };
    TRY(transaction.Run("SELECT 1", {}, nested));
    const auto thrower = [](const db::Row&) { throw std::runtime_error("no"); };
    EXPECT_THROW((void)transaction.Run("SELECT 1", {}, thrower), std::runtime_error);
    TRY(transaction.Execute("SELECT 1"));
    return {};
  }));
}

TEST_F(SqliteTest, WaitsForLocksOfOthersUpToItsLimit) {
  db::Database owner(db::Sqlite(path_));
  ASSERT_TRUE(owner.Execute("CREATE TABLE samples(value BIGINT)"));
  db::Database other(db::Sqlite(path_, {.BusyTimeout = std::chrono::milliseconds(1)}));
  EXPECT_TRUE(owner.Transaction([&](db::Handle&) -> Result<void> {
    const auto written = other.Execute("INSERT INTO samples VALUES(1)");
    EXPECT_EQ(written ? "" : written.error().Text, "database is locked");
    return {};
  }));
  EXPECT_TRUE(other.Execute("INSERT INTO samples VALUES(1)"));
}

TEST_F(SqliteTest, TakesItsTuningFromTheEnvironment) {
  const auto pragma = [&](db::Database& database, const char* name) {
    return database.Query<std::string>(fmt::format("PRAGMA {}", name)).value().at(0);
  };
  Environment environment({{"TOLVI_DB_FOLDER", folder_},
                           {"TOLVI_DB_JOURNAL_MODE", "delete"},
                           {"TOLVI_DB_BUSY_TIMEOUT", "77"},
                           {"TOLVI_DB_MAX_OPEN_CONNS", "3"}});
  const db::Source source = db::SourceOf(environment);
  EXPECT_EQ(source.MostConnections, 3);
  environment.Set("TOLVI_DB_TYPE", "postgres");
  EXPECT_EQ(db::SourceOf(environment).MostConnections, 3);
  environment.Set("TOLVI_DB_TYPE", "");
  db::Database tuned(source);
  EXPECT_EQ(pragma(tuned, "journal_mode"), "persist");
  EXPECT_EQ(pragma(tuned, "busy_timeout"), "77");
  EXPECT_EQ(pragma(tuned, "synchronous"), "2");

  for (const char* name : {"TOLVI_DB_JOURNAL_MODE", "TOLVI_DB_BUSY_TIMEOUT", "TOLVI_DB_MAX_OPEN_CONNS"})
    environment.Set(name, "1x");
  environment.Set("TOLVI_DB_FOLDER", folder_ + "/other");
  db::Database plain(db::SourceOf(environment));
  EXPECT_EQ(pragma(plain, "journal_mode"), "wal");
  EXPECT_EQ(pragma(plain, "busy_timeout"), "10000");
  EXPECT_EQ(pragma(plain, "synchronous"), "1");
}

TEST(PostgresTest, NeverTellsTheDsn) {
  for (const char* dsn :
       {"host=127.0.0.1 port=1 user=u password=secret", "host=127.0.0.1 password=top secret",
        "postgres://u:top@secret@127.0.0.1:1/db", "postgres://u:top/secret@127.0.0.1/db",
        "postgres://u:%zzsecret@127.0.0.1/db", "password='secret"}) {
    const auto failed = db::Database(db::Postgres(dsn)).Execute("SELECT 1");
    ASSERT_FALSE(failed);
    EXPECT_THAT(failed.error().Text, testing::Not(testing::HasSubstr("secret"))) << dsn;
  }
}

TEST(PostgresTest, ConnectsAgainAfterTheServerEndedAConnection) {
  const char* dsn = std::getenv("TEST_POSTGRES_DSN");
  if (!dsn) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
  db::Database database(db::Postgres(dsn));
  db::Database other(db::Postgres(dsn));
  const int backend = database.Query<int>("SELECT pg_backend_pid()").value().at(0);
  ASSERT_TRUE(other.Execute("SELECT pg_terminate_backend(?, 5000)", backend));
  const auto next = database.Query<int>("SELECT pg_backend_pid()");
  ASSERT_TRUE(next) << next.error().Text;
  EXPECT_NE(next->at(0), backend);
  EXPECT_EQ(database.Query<std::string>("SHOW jit").value().at(0), "off") << "each session is set up";

  // But never in the middle of a transaction, whose first half would be lost.
  EXPECT_FALSE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
    const int inside = TRY(transaction.Query<int>("SELECT pg_backend_pid()")).at(0);
    TRY(other.Execute("SELECT pg_terminate_backend(?, 5000)", inside));
    (void)transaction.Execute("SELECT 1");
    EXPECT_FALSE(transaction.Execute("SELECT 1"));
    return {};
  }));
  EXPECT_TRUE(database.Execute("SELECT 1"));
}

class PostgresRoleTest : public testing::Test {
 protected:
  void SetUp() override {
    const char* dsn = std::getenv("TEST_POSTGRES_DSN");
    if (!dsn) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
    Server.emplace(db::Postgres(dsn));
    ASSERT_TRUE(Server->Execute("CREATE ROLE " + Role + " LOGIN SUPERUSER"));
    Dsn = fmt::format("{} user={}", dsn, Role);
  }
  void TearDown() override {
    if (Server) (void)Server->Execute("DROP ROLE " + Role);
  }

  const std::string Role = fmt::format("role_{}", getpid());
  std::string Dsn;
  std::optional<db::Database> Server;
};

TEST_F(PostgresRoleTest, FewConnectionsServeEverybodyInTurn) {
  ASSERT_TRUE(Server->Execute("ALTER ROLE " + Role + " NOSUPERUSER CONNECTION LIMIT 2"));
  db::Database database{db::Postgres(Dsn)};
  std::vector<std::jthread> threads;
  for (int i = 0; i < 20; ++i)
    threads.emplace_back([&] { EXPECT_TRUE(database.Execute("SELECT pg_sleep(0.01)")); });
  EXPECT_TRUE(database.Transaction([&](db::Handle&) -> Result<void> {
    TRY(database.Execute("SELECT 1"));
    return {};
  }));
}

TEST_F(PostgresRoleTest, AfterAFailoverNobodyStaysWithAServerThatOnlyReads) {
  ASSERT_TRUE(Server->Execute("ALTER ROLE " + Role + " SET default_transaction_read_only = on"));
  db::Database database{db::Postgres(Dsn)};
  EXPECT_TRUE(database.Transaction([&](db::Handle&) -> Result<void> {
    TRY(database.Execute("SELECT 1"));  // on another connection
    return {};
  }));
  ASSERT_TRUE(Server->Execute("ALTER ROLE " + Role + " RESET default_transaction_read_only"));
  EXPECT_FALSE(database.Execute("CREATE TABLE " + Role + "()"));
  EXPECT_TRUE(database.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("CREATE TABLE " + Role + "()"));
    EXPECT_EQ(database.Query<std::string>("SHOW transaction_read_only").value().at(0), "off");
    return {};
  }));
  EXPECT_TRUE(database.Execute("DROP TABLE " + Role));
}

TEST(PostgresTest, FollowsTablesThatChange) {
  const char* dsn = std::getenv("TEST_POSTGRES_DSN");
  if (!dsn) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
  db::Source source = db::Postgres(dsn);
  source.MostConnections = 2;
  db::Database database(source);
  ASSERT_TRUE(database.Execute("CREATE TEMPORARY TABLE flags(enable BIGINT)"));
  ASSERT_TRUE(database.Execute("INSERT INTO flags VALUES(1)"));
  EXPECT_EQ(database.Query<int>("SELECT enable FROM flags"), std::vector{1});
  ASSERT_TRUE(database.Execute("ALTER TABLE flags ALTER enable TYPE BOOLEAN USING enable <> 0"));
  EXPECT_EQ(database.Query<int>("SELECT enable FROM flags"), std::vector{1});
}

}  // namespace
