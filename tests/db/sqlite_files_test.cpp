/*
 * Checks how SQLite databases are backed up, dumped to SQL, restored, validated, moved and removed
 * as files. Each test works in a temporary folder of its own, which the fixture removes
 * afterwards. The main path goes from a filled database to a backup, from there to a dump and on
 * to a restored copy, which must hold the same values and give the same dump again. Other tests
 * feed in hostile or damaged files, write during a backup, and move a database whose write-ahead
 * log is still there.
 */
#include "db/sqlite_files.h"

#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/files/files.h"

namespace {

class SqliteFilesTest : public testing::Test {
 protected:
  // mkdtemp replaces the six X in place, so folder_ holds the real name from here on. The X have
  // to stay at its end.
  SqliteFilesTest() { EXPECT_TRUE(mkdtemp(folder_.data())); }
  ~SqliteFilesTest() override { std::filesystem::remove_all(folder_); }

  std::string at(const char* name) const { return folder_ + "/" + name; }
  // The stream is a temporary and closes at the end of its statement, so the text is in the file
  // before the path is returned.
  std::string write(const char* name, std::string_view text) const {
    std::ofstream(at(name), std::ios::binary) << text;
    return at(name);
  }

 private:
  std::string folder_ = testing::TempDir() + "files-XXXXXX";
};

// Values that are easily lost in a dump: quotes and a line break, an integer next to the lowest,
// bytes with a zero, a text with a zero inside, a real without a fraction, an empty blob, NULLs,
// infinity (9e999 overflows to it), a letter beyond ASCII, and a text in a BLOB column, which
// stays a text.
constexpr const char* everyType =
    "INSERT INTO samples(text, number, real, bytes) VALUES"
    "('it''s \"1\"\n', -9223372036854775807, 0.1, X'00FF'),"
    "(CAST(X'610062' AS TEXT), 0, 5.0, X''),"
    "(NULL, NULL, 9e999, NULL),"
    "('ü', 1, 1e-300, 'text in it')";

// One text for each row, with the types of its values.
std::vector<std::string> rowsOf(const std::string& path) {
  db::Database database(db::Sqlite(path));
  const auto rows = database.Query<std::string>(
      "SELECT id || typeof(text) || hex(text) || typeof(number) || ifnull(number, '') || "
      "typeof(real) || ifnull(printf('%!.20g', real), '') || typeof(bytes) || hex(bytes) FROM samples");
  EXPECT_TRUE(rows) << rows.error().Text;
  return rows.value_or(std::vector<std::string>());
}

void fill(db::Database& database) {
  ASSERT_TRUE(
      database.Execute("CREATE TABLE samples(id INTEGER PRIMARY KEY AUTOINCREMENT, text TEXT, "
                       "number BIGINT, real DOUBLE, bytes BLOB)"));
  // SQLite counts NULLs as different in a unique index, so the two rows without a text don't
  // collide.
  ASSERT_TRUE(database.Execute("CREATE UNIQUE INDEX by_text ON samples(text)"));
  ASSERT_TRUE(database.Execute(everyType));
  // AUTOINCREMENT remembers 99 even after the row is deleted. The next id is therefore 100, and a
  // restored copy has to know that too.
  ASSERT_TRUE(database.Execute("INSERT INTO samples(id) VALUES(99)"));
  ASSERT_TRUE(database.Execute("DELETE FROM samples WHERE id = 99"));
}

TEST_F(SqliteFilesTest, DumpsAndRestoresEveryValue) {
  db::Database database(db::Sqlite(at("a.db")));
  fill(database);
  ASSERT_TRUE(db::BackupSQLite(database, at("backup.db")));
  ASSERT_TRUE(db::ValidateSQLiteDB(at("backup.db")));
  ASSERT_TRUE(db::DumpSQLite(at("backup.db"), at("dump")));
  const std::string dump = ReadFile(at("dump")).value();
  EXPECT_TRUE(dump.starts_with("PRAGMA foreign_keys=OFF;\nBEGIN TRANSACTION;\nCREATE TABLE samples("));
  EXPECT_TRUE(dump.ends_with("COMMIT;\n"));

  const auto restored = db::RestoreSQLite(at("dump"), at("restored.db"));
  ASSERT_TRUE(restored) << restored.error().Text;
  EXPECT_EQ(rowsOf(at("restored.db")), rowsOf(at("backup.db")));
  // Comparing dumps also covers what rowsOf doesn't read, such as the table's definition and the
  // index.
  ASSERT_TRUE(db::DumpSQLite(at("restored.db"), at("second dump")));
  EXPECT_EQ(ReadFile(at("second dump")), dump);

  // Deleted ids don't come back, and the index holds.
  db::Database copy(db::Sqlite(at("restored.db")));
  EXPECT_EQ(copy.Query<int>("INSERT INTO samples(text) VALUES('new') RETURNING id"), std::vector{100});
  EXPECT_FALSE(copy.Execute("INSERT INTO samples(text) VALUES('new')"));

  for (const char* name : {"backup.db", "dump", "restored.db"}) {
    struct stat status {};
    ASSERT_EQ(stat(at(name).c_str(), &status), 0);
    // The mask leaves the permission bits without the file type. 0600 lets nobody but the owner
    // read or write the file.
    EXPECT_EQ(status.st_mode & 0777, 0600U) << name;
  }
}

TEST_F(SqliteFilesTest, RestoresWhatOthersWrote) {
  write("dump",
        "\xEF\xBB\xBF \r\nBEGIN TRANSACTION;\nPRAGMA journal_mode=WAL;\n"
        "CREATE TABLE samples(id INTEGER PRIMARY KEY, text TEXT);\n"
        "INSERT INTO samples VALUES(1,replace('a\\nb','\\n',char(10)));\nCOMMIT;");
  const auto restored = db::RestoreSQLite(at("dump"), at("a.db"));
  ASSERT_TRUE(restored) << restored.error().Text;
  db::Database database(db::Sqlite(at("a.db")));
  EXPECT_EQ(database.Query<std::string>("SELECT text FROM samples")->at(0), "a\nb");
}

TEST_F(SqliteFilesTest, ADumpReachesNoOtherFile) {
  db::Database victim(db::Sqlite(at("victim.db")));
  ASSERT_TRUE(victim.Execute("CREATE TABLE samples(id INTEGER)"));
  ASSERT_TRUE(victim.Close());
  const std::string begin = "BEGIN TRANSACTION;CREATE TABLE a(b);";
  // These dumps reach for other files, the schema table or an extension, end too early, or go on
  // after a zero byte. The last needs its length of 21 (7 for "COMMIT;", 1 for the zero, 13 for
  // the rest), or the string would end at the zero.
  for (const std::string& text : {
           "ATTACH '" + at("victim.db") + "' AS v; DROP TABLE v.samples;",
           "VACUUM INTO '" + at("stolen.db") + "';",
           begin + "COMMIT;VACUUM INTO '" + at("stolen.db") + "';",
           begin +
               "PRAGMA writable_schema=ON;INSERT INTO sqlite_schema VALUES('table','x','x',0,'x');COMMIT;",
           begin + "SELECT load_extension('x');COMMIT;",
           begin,  // cut off
           begin + "INSERT INTO a VALUES('never ends",
           begin + std::string("COMMIT;\0DROP TABLE a;", 21),
       }) {
    write("dump", text);
    const auto restored = db::RestoreSQLite(at("dump"), at("new.db"));
    ASSERT_FALSE(restored) << text;
    EXPECT_TRUE(restored.error().Text.starts_with("restore failed: ")) << restored.error().Text;
    // A failed restore must not leave a half-made database at the destination.
    EXPECT_FALSE(std::filesystem::exists(at("new.db")));
    EXPECT_FALSE(std::filesystem::exists(at("stolen.db")));
  }
  victim.Reopen();
  EXPECT_TRUE(victim.Execute("SELECT * FROM samples"));

  // The dump itself is complete here, so only the existing destination can be the reason for the
  // failure.
  const auto onto = db::RestoreSQLite(write("dump", begin + "COMMIT;"), at("victim.db"));
  EXPECT_EQ(onto.error().Text, "destination already exists: " + at("victim.db"));
  EXPECT_FALSE(db::RestoreSQLite(at("nowhere"), at("new.db")));
}

TEST_F(SqliteFilesTest, ValidatesFiles) {
  EXPECT_FALSE(db::ValidateSQLiteDB(at("nowhere")));
  // Opening a missing file with SQLite usually creates it, which a mere check must not do.
  EXPECT_FALSE(std::filesystem::exists(at("nowhere")));
  EXPECT_FALSE(db::ValidateSQLiteDB(write("text", std::string(4096, 'x'))));

  db::Database database(db::Sqlite(at("a.db")));
  fill(database);
  // The last character differs from row to row because the index wants unique texts. Some 100 kB
  // of them make the file reach well beyond the page that is damaged below.
  for (int i = 0; i < 200; ++i)
    ASSERT_TRUE(database.Execute("INSERT INTO samples(text) VALUES(?)", std::string(500, 'a') + char(i)));
  // Closing brings the write-ahead log into the file, so that the damage hits pages that count.
  ASSERT_TRUE(database.Close());
  EXPECT_TRUE(db::ValidateSQLiteDB(at("a.db")));
  {
    std::fstream file(at("a.db"), std::ios::in | std::ios::out | std::ios::binary);
    // With pages of 4096 bytes this overwrites the sixth, at bytes 20480 to 24575. The first page,
    // which holds the schema, stays whole, so the last query of this test can still be answered.
    file.seekp(5 * 4096);
    file << std::string(4096, '\xAB');
  }
  const auto damaged = db::ValidateSQLiteDB(at("a.db"));
  ASSERT_FALSE(damaged);
  EXPECT_TRUE(damaged.error().Text.starts_with("sqlite integrity check failed: ")) << damaged.error().Text;

  // The panel goes on with what can still be read, and gets errors for the rest.
  database.Reopen();
  EXPECT_FALSE(database.Execute("SELECT text FROM samples"));
  EXPECT_TRUE(database.Execute("SELECT name FROM sqlite_schema"));
}

TEST_F(SqliteFilesTest, BacksUpWhileOthersWrite) {
  db::Database database(db::Sqlite(at("a.db")));
  ASSERT_TRUE(database.Execute("CREATE TABLE pairs(a INTEGER, b INTEGER, filler TEXT)"));
  for (int i = 0; i < 300; ++i)
    ASSERT_TRUE(database.Execute("INSERT INTO pairs VALUES(0, 0, ?)", std::string(4000, 'x')));
  std::atomic<bool> stop = false;
  std::jthread writer([&] {
    // One statement sets all 300 rows to the same a and to b = -a, so any consistent copy has one
    // value of a and sums of zero.
    for (int i = 1; !stop; ++i) ASSERT_TRUE(database.Execute("UPDATE pairs SET a = ?, b = ?", i, -i));
  });
  for (int i = 0; i < 5; ++i) {
    const std::string name = fmt::format("backup{}", i);
    const auto done = db::BackupSQLite(database, at(name.c_str()));
    ASSERT_TRUE(done) << done.error().Text;
    db::Database copy(db::Sqlite(at(name.c_str())));
    // A consistent copy gives 1 + 0 = 1. A copy that mixed pages from before and after an update
    // would have two values of a and give 2.
    EXPECT_EQ(copy.Query<int>("SELECT COUNT(DISTINCT a) + SUM(a + b) FROM pairs"), std::vector{1});
  }
  // The writer loops until it sees this, so joining first would wait for ever.
  stop = true;
  writer.join();

  const auto again = db::BackupSQLite(database, at("backup0"));
  EXPECT_EQ(again.error().Text, "sqlite backup destination already exists: " + at("backup0"));
  ASSERT_TRUE(database.Close());
  EXPECT_EQ(db::BackupSQLite(database, at("b")).error().Text, "database is not initialized");
  // The kind of database is checked before a connection is needed, so an empty DSN will do.
  db::Database postgres(db::Postgres(""));
  EXPECT_EQ(db::BackupSQLite(postgres, at("b")).error().Text, "sqlite backup is unavailable for PostgreSQL");
}

// A write-ahead log that stays behind would be read into whatever takes the database's name.
TEST_F(SqliteFilesTest, MovesADatabaseWithItsLog) {
  db::Database old(db::Sqlite(at("panel.db")));
  ASSERT_TRUE(old.Execute("CREATE TABLE samples(value INTEGER)"));
  ASSERT_TRUE(old.Execute("INSERT INTO samples VALUES(1)"));
  db::Database staged(db::Sqlite(at("staged.db")));
  ASSERT_TRUE(staged.Execute("CREATE TABLE samples(value INTEGER)"));
  ASSERT_TRUE(staged.Execute("INSERT INTO samples VALUES(2)"));
  ASSERT_TRUE(staged.Close());

  // Somebody still holds the old one open, so that its log stays.
  ASSERT_TRUE(std::filesystem::exists(at("panel.db-wal")));
  // The old database has to leave its name before the staged one can take it.
  ASSERT_TRUE(db::MoveSQLite(at("panel.db"), at("panel.db.backup")));
  ASSERT_TRUE(db::MoveSQLite(at("staged.db"), at("panel.db")));
  const auto valueIn = [&](const char* name) {
    db::Database database(db::Sqlite(at(name)));
    return database.Query<int>("SELECT value FROM samples").value().at(0);
  };
  EXPECT_EQ(valueIn("panel.db"), 2);
  EXPECT_EQ(valueIn("panel.db.backup"), 1);
  ASSERT_TRUE(db::RemoveSQLite(at("panel.db.backup")));
  // Removing what is already gone counts as success.
  ASSERT_TRUE(db::RemoveSQLite(at("panel.db.backup")));
  // A move without a source fails and must leave the database at the destination as it was.
  EXPECT_EQ(db::MoveSQLite(at("nowhere"), at("panel.db")).has_value(), false);
  EXPECT_EQ(valueIn("panel.db"), 2);
}

}  // namespace
