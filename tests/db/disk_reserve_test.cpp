#include "db/disk_reserve.h"

#include <gtest/gtest.h>

#include "base/process/environment.h"
#include "db/sqlite_files.h"
#include "support/small_disk.h"

namespace {

using Lack = db::DiskReserve::Lack;

class FullDiskTest : public testing::TestWithParam<const char*> {};

TEST_P(FullDiskTest, WritesAndStartsGoOnWhileSomebodyElseTakesAllThatIsFree) {
  const test::SmallDisk disk("size=150m,nr_inodes=1000");
  if (!disk) GTEST_SKIP() << "not root";
  const Environment environment({{"TOLVI_DB_FOLDER", disk.Path()}, {"TOLVI_DB_JOURNAL_MODE", GetParam()}});
  db::Database database(db::SourceOf(environment));
  ASSERT_TRUE(database.Execute("CREATE TABLE clients(id INTEGER PRIMARY KEY, text TEXT)"));
  db::DiskReserve reserve(database, disk.Path());
  reserve.Restore();
  EXPECT_EQ(reserve.Lacks(), Lack::Nothing);
  {
    const test::Hog hog(disk.Path());
    EXPECT_NE(reserve.Lacks(), Lack::Nothing);
    for (int start = 0; start < 5; ++start) {
      for (int i = 0; i < 200; ++i) {
        const auto added =
            database.Execute("INSERT INTO clients(text) VALUES(?)", std::string(5000, 'a' + char(start)));
        ASSERT_TRUE(added) << start << " " << i << ": " << added.error().Text;
      }
      const auto changed = database.Execute("UPDATE clients SET text = lower(text) || ?", start);
      ASSERT_TRUE(changed) << changed.error().Text;
      ASSERT_TRUE(database.Close());
      database.Reopen();
    }
    EXPECT_EQ(database.Query<int>("SELECT count(*) FROM clients"), std::vector{1000});
    EXPECT_TRUE(db::CheckNotDamaged(database));
  }
  reserve.Restore();
  EXPECT_EQ(reserve.Lacks(), Lack::Nothing);
}

INSTANTIATE_TEST_SUITE_P(, FullDiskTest, testing::Values("WAL", "DELETE"),
                         [](const auto& info) { return std::string(info.param); });

TEST(DiskReserveTest, TellsWhatTheDiskLacks) {
  const struct {
    const char* Disk;
    Lack Expected;
  } cases[] = {
      {"size=200m,nr_inodes=1000", Lack::Nothing},
      {"size=200m,nr_inodes=50", Lack::Files},
      {"size=100m,nr_inodes=1000", Lack::Space},
      {"size=10m,nr_inodes=0", Lack::Space},  // unlimited
  };
  for (const auto& [options, expected] : cases) {
    const test::SmallDisk disk(options);
    if (!disk) GTEST_SKIP() << "not root";
    db::Database database(db::SourceOf(Environment({{"TOLVI_DB_FOLDER", disk.Path()}})));
    ASSERT_TRUE(database.Execute("CREATE TABLE samples(id INTEGER PRIMARY KEY)"));
    db::DiskReserve reserve(database, disk.Path());
    reserve.Restore();
    EXPECT_EQ(reserve.Lacks(), expected) << options;
  }
}

// Who copies a backup over the database of a panel that has stopped must not get the old log written into it.
TEST(DiskReserveTest, ALogThatStaysOnTheDiskIsVoid) {
  const test::TemporaryFolder folder;
  db::Database panel(db::Sqlite(folder / "panel.db", {.KeepsLogs = true}));
  db::Database backup(db::Sqlite(folder / "backup.db"));
  const auto fill = [](db::Database& database, int value) {
    ASSERT_TRUE(database.Execute("CREATE TABLE samples(value INTEGER)"));
    ASSERT_TRUE(database.Execute("INSERT INTO samples VALUES(?)", value));
    ASSERT_TRUE(database.Close());
  };
  fill(panel, 1);
  fill(backup, 2);
  EXPECT_TRUE(std::filesystem::exists(folder / "panel.db-wal"));
  EXPECT_FALSE(std::filesystem::exists(folder / "backup.db-wal"));
  std::filesystem::copy_file(folder / "backup.db", folder / "panel.db",
                             std::filesystem::copy_options::overwrite_existing);
  panel.Reopen();
  EXPECT_EQ(panel.Query<int>("SELECT value FROM samples"), std::vector{2});
}

}  // namespace
