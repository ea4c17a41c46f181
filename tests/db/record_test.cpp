/*
 * Checks how a plain struct becomes a table row and a JSON object through one list of fields.
 * Sample names its table and columns, PrepareTables creates the table from that, and the tests
 * then insert, find and save samples. The tests of RecordTest start from a fresh database on
 * either engine, while FieldsTest reads JSON without a database.
 */
#include "db/record.h"

#include "db/schema.h"
#include "support/database_fixture.h"

namespace {

struct Sample {
  std::int64_t Id = 0;
  std::string Name;
  // A default other than zero shows whether it also reaches the table: a row inserted with nothing
  // but a name has to come back with 5.
  std::int64_t TotalBytes = 5;
  bool Enable = true;
  double Share = 0;
  std::optional<std::int64_t> NodeId;

  static constexpr const char* Table = "samples";
  // The array is static, so the returned span stays valid after the call.
  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Column<&Sample::Id>("id", "id"),
        Column<&Sample::Name>("name", "name").Unique(),
        Column<&Sample::TotalBytes>("total_bytes", "totalBytes"),
        Column<&Sample::Enable>("enable", "enable"),
        Column<&Sample::Share>("share", "share"),
        Column<&Sample::NodeId>("node_id", "nodeId"),
    };
    return fields;
  }
};

class RecordTest : public test::DatabaseTest {};

TEST_P(RecordTest, SurvivesJsonAndTheTable) {
  db::Database database(Fresh());
  const db::Table* const tables[] = {&db::TableOf<Sample>()};
  ASSERT_TRUE(db::PrepareTables(database, tables));
  // 9007199254740993 is 2^53 + 1, which a double can't hold, so it survives only if it is kept as
  // an integer throughout. The name has a quote and a question mark, which must not be taken for
  // SQL or a placeholder. The texts are compared exactly, so the order of fields counts too.
  for (const char* text : {
           R"({"id":1,"name":"a'b?","totalBytes":9007199254740993,"enable":false,"share":0.1,"nodeId":null})",
           R"({"id":2,"name":"","totalBytes":-1,"enable":true,"share":0,"nodeId":7})",
       }) {
    const auto sent = FromJson<Sample>(text);
    ASSERT_TRUE(sent) << sent.error().Text;
    ASSERT_TRUE(db::Insert(database, *sent));
    const auto found = db::Find<Sample>(database, "WHERE name = ?", sent->Name);
    ASSERT_TRUE(found) << found.error().Text;
    EXPECT_EQ(ToJson(found->at(0)).Text, text);
  }
  ASSERT_TRUE(database.Execute("INSERT INTO samples(name) VALUES('defaults')"));
  EXPECT_EQ(db::Find<Sample>(database, "WHERE name = 'defaults'")->at(0).TotalBytes, 5);

  // The name is marked Unique, so the second "defaults" has to fail with the error for that case.
  const auto again = db::Insert(database, Sample{.Name = "defaults"});
  EXPECT_TRUE(!again && again.error().Is(db::UniqueViolation));
}

TEST_P(RecordTest, FollowsConflictClauses) {
  db::Database database(Fresh());
  const db::Table* const tables[] = {&db::TableOf<Sample>()};
  ASSERT_TRUE(db::PrepareTables(database, tables));
  std::vector<Sample> samples(451);
  for (std::size_t i = 0; i < samples.size(); ++i) samples[i].Name = std::to_string(i);
  EXPECT_EQ(db::InsertAll(database, samples), 451);
  // Of these 452 samples 451 meet their own names in the table, so one row is counted.
  samples.push_back({.Name = "new"});
  EXPECT_EQ(db::InsertAll(database, samples, "ON CONFLICT DO NOTHING"), 1);

  const Sample known{.Name = "7", .TotalBytes = 70};
  const char* update = "ON CONFLICT(name) DO UPDATE SET total_bytes = excluded.total_bytes";
  EXPECT_EQ(db::Insert(database, known, "ON CONFLICT DO NOTHING"), 0);
  // Insert returns the id of the row it wrote, or 0 if the clause left the table alone. Ids begin
  // at 1 and names at "0", so the row named "7" has id 8. The next insert changes nothing, because
  // total_bytes is already 70 and not below it.
  EXPECT_EQ(db::Insert(database, known, update), 8);
  EXPECT_EQ(db::Insert(database, known, std::string(update) + " WHERE samples.total_bytes < 70"), 0);
  EXPECT_EQ(db::First<Sample>(database, "WHERE id = ?", 8)->TotalBytes, 70);
  EXPECT_TRUE(db::First<Sample>(database, "WHERE id = 0").error().Is(db::NotFound));

  Sample changed = *db::First<Sample>(database, "WHERE id = 8");
  changed.Enable = false;
  EXPECT_EQ(db::Save(database, changed), 1);
  EXPECT_FALSE(db::First<Sample>(database, "WHERE id = 8")->Enable);
  // Save updates by id and inserts nothing, so an id that isn't there gives 0 rows.
  changed.Id = 9999;
  EXPECT_EQ(db::Save(database, changed), 0);
}

TEST_P(RecordTest, PostgresSoonKnowsHowManyRowsHaveCome) {
  db::Database database(Fresh());
  if (!database.IsPostgres()) GTEST_SKIP() << "SQLite plans without that";
  const db::Table* const tables[] = {&db::TableOf<Sample>()};
  ASSERT_TRUE(db::PrepareTables(database, tables));
  std::vector<Sample> samples(3000);
  for (std::size_t i = 0; i < samples.size(); ++i) samples[i].Name = std::to_string(i);
  const auto known = database.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(db::InsertAll(transaction, samples));
    // reltuples is the planner's row count. It is read before the commit, when autovacuum can't
    // see the rows yet, so InsertAll itself has to bring it up to date.
    EXPECT_EQ(transaction.Query<double>("SELECT reltuples FROM pg_class WHERE oid = 'samples'::regclass"),
              std::vector{3000.0});
    return {};
  });
  EXPECT_TRUE(known);
}

// Names match in any case, unknown ones are passed over, and null is accepted for a string.
// Numbers aren't bent to fit: 1.5 is no integer and 1 is no boolean.
TEST(FieldsTest, ReadsJsonLeniently) {
  const struct {
    const char* text;
    std::string answer;  // the total, or the error
  } cases[] = {
      {R"({"TOTALbytes":7,"unknown":1,"name":null})", "7"},
      {R"({"totalBytes":1.5})", "totalBytes has a value of the wrong type"},
      {R"({"enable":1})", "enable has a value of the wrong type"},
  };
  for (const auto& [text, answer] : cases) {
    const auto read = FromJson<Sample>(text);
    EXPECT_EQ(read ? std::to_string(read->TotalBytes) : read.error().Text, answer) << text;
  }
}

TEST_ON_BOTH_ENGINES(RecordTest);

}  // namespace
