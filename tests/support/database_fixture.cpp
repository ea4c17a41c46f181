/*
 * Gives each database test new, empty places on the engine that its parameter names, and lets a
 * test make something happen at a chosen statement. Fresh returns a source whose handles are
 * wrapped in FaultyHandle and share one countdown and event. FreshVariables describes such a place
 * as environment variables, without the wrapper. Both get their names from freshName, and TearDown
 * removes the folder and the schemas. Dump turns the contents into lines that tests can compare.
 */
#include "support/database_fixture.h"

#include <filesystem>

#include <unistd.h>

#include "db/record.h"
#include "store/schema/tables.h"

namespace test {
namespace {

// Refers to the fixture's countdown and event rather than copying them, so a change also reaches
// handles already open. The fixture must outlive them.
class FaultyHandle final : public db::Handle {
 public:
  FaultyHandle(std::unique_ptr<db::Handle> handle, std::atomic<int>& countdown,
               const std::function<Result<void>()>& event)
      : handle_(std::move(handle)), countdown_(countdown), event_(event) {}

  bool IsPostgres() const override { return handle_->IsPostgres(); }
  Result<std::int64_t> Run(const std::string& sql, std::span<const db::Value> values,
                           const EachRow& each) override {
    // With a countdown of 2, two statements pass and the third calls the event. The countdown is
    // then -1, which turns it off. An error from the event replaces the statement; otherwise the
    // statement still runs.
    if (countdown_ >= 0 && countdown_-- == 0) TRY(event_());
    return handle_->Run(sql, values, each);
  }
  Result<std::int64_t> InsertRow(const std::string& sql, std::span<const db::Value> values) override {
    if (countdown_ >= 0 && countdown_-- == 0) TRY(event_());
    return handle_->InsertRow(sql, values);
  }

 private:
  std::unique_ptr<db::Handle> handle_;
  std::atomic<int>& countdown_;
  const std::function<Result<void>()>& event_;
};

std::string postgresDsn() {
  const char* dsn = std::getenv("TEST_POSTGRES_DSN");
  return dsn ? dsn : "";
}

}  // namespace

void DatabaseTest::SetUp() {
  // The skip leaves folder_ empty, and GoogleTest still calls TearDown, which therefore checks for
  // that.
  if (GetParam() == Engine::Postgres && postgresDsn().empty()) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
  folder_ = testing::TempDir() + "panel-XXXXXX";
  // Replaces the X's in folder_ itself, which then holds the real name.
  ASSERT_TRUE(mkdtemp(folder_.data()));
}

void DatabaseTest::TearDown() {
  if (!folder_.empty()) std::filesystem::remove_all(folder_);
  for (const std::string& schema : schemas_)
    EXPECT_TRUE(db::Database(db::Postgres(postgresDsn())).Execute("DROP SCHEMA " + schema + " CASCADE"));
}

std::string DatabaseTest::freshName() {
  // Counts across all tests of the process. The process id keeps apart programs that use the same
  // server at once.
  static int count = 0;
  const std::string name = fmt::format("test_{}_{}", getpid(), ++count);
  if (GetParam() == Engine::Sqlite) return name;
  EXPECT_TRUE(db::Database(db::Postgres(postgresDsn())).Execute("CREATE SCHEMA " + name));
  schemas_.push_back(name);
  return name;
}

// forPooler in postgres_pooler.cpp searches for exactly this option and takes all text after it as
// the schema, so it must stay last.
std::string DatabaseTest::dsnOf(const std::string& name) const {
  return postgresDsn() + " options=-csearch_path=" + name;
}

db::Source DatabaseTest::Fresh() {
  const std::string name = freshName();
  db::Source source =
      GetParam() == Engine::Sqlite ? db::Sqlite(folder_ + "/" + name) : db::Postgres(dsnOf(name));
  // The capture copies the plain Open before the assignment replaces it, so the wrapper doesn't
  // call itself.
  source.Open = [this, open = source.Open]() -> Result<std::unique_ptr<db::Handle>> {
    return std::make_unique<FaultyHandle>(TRY(open()), countdown_, event_);
  };
  return source;
}

std::map<std::string, std::string> DatabaseTest::FreshVariables() {
  const std::string name = freshName();
  const std::string folder = folder_ + "/" + name;
  std::map<std::string, std::string> variables = {{"TOLVI_DB_FOLDER", folder},
                                                  {"TOLVI_LOG_FOLDER", folder + "/log"},
                                                  {"TOLVI_BIN_FOLDER", folder + "/bin"},
                                                  {"TOLVI_IPV4_ECHO", ""},
                                                  {"TOLVI_IPV6_ECHO", ""}};
  if (GetParam() == Engine::Sqlite) return variables;
  variables["TOLVI_DB_TYPE"] = "postgres";
  variables["TOLVI_DB_DSN"] = dsnOf(name);
  return variables;
}

std::vector<std::string> Dump(db::Database& database) {
  std::vector<std::string> rows;
  for (const db::Table* table : store::Tables()) {
    const auto print = [&](const db::Row& row) {
      // A row reads like "table|1|NULL", with the columns in the order of the table's list.
      std::string& text = rows.emplace_back(table->Name);
      for (int column = 0; column < static_cast<int>(table->Columns.size()); ++column)
        text += fmt::format("|{}", row.IsNull(column) ? "NULL" : row.Text(column));
    };
    EXPECT_TRUE(database.Run(table->Select, {}, print));
  }
  // Makes the result independent of the order in which an engine returns rows.
  std::ranges::sort(rows);
  return rows;
}

}  // namespace test
