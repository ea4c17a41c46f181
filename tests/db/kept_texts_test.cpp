#include "db/kept_texts.h"

#include "db/record.h"
#include "db/schema.h"
#include "support/database_fixture.h"
#include "support/postgres_relay.h"

namespace {

struct Inbound {
  std::int64_t Id = 0;
  std::string Settings;

  static constexpr const char* Table = "inbounds";
  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Column<&Inbound::Id>("id", "id"),
                                       Column<&Inbound::Settings>("settings", "settings")};
    return fields;
  }
};

std::string textOf(char letter) { return std::string(100'000, letter) + "ž"; }

class KeptTextsTest : public test::DatabaseTest {
 protected:
  static void Prepare(db::Database& database) {
    const auto prepare = [&] { return db::PrepareTables(database, std::array{&db::TableOf<Inbound>()}); };
    ASSERT_TRUE(prepare());
    ASSERT_TRUE(prepare()) << "as each start does";
    ASSERT_EQ(db::Insert(database, Inbound{.Settings = textOf('a')}), 1);
  }

  // Tells texts apart by their first letter.
  static char Read(db::Handle& handle) {
    const auto inbound = db::First<Inbound>(handle, "WHERE id = ?", 1);
    EXPECT_TRUE(inbound) << inbound.error().Text;
    EXPECT_EQ(inbound->Settings, textOf(inbound->Settings[0]));
    return inbound->Settings[0];
  }

  static bool Holds(db::Handle& handle, char letter) {
    const std::string text = textOf(letter);
    bool isFound = false;
    EXPECT_TRUE(handle.Run("SELECT id FROM inbounds WHERE " + db::HoldsLongText(handle, "settings"),
                           std::array{db::SameLongText(handle, text)}, [&](const auto&) { isFound = true; }));
    return isFound;
  }
};

TEST_P(KeptTextsTest, WhoeverChangesATextEverybodyReadsTheNewOne) {
  const db::Source source = Fresh();
  db::Database database(source), other(source);
  Prepare(database);
  EXPECT_EQ(Read(database), 'a');
  ASSERT_TRUE(other.Execute("UPDATE inbounds SET settings = ?", textOf('b')));
  EXPECT_FALSE(Holds(database, 'a'));
  EXPECT_EQ(Read(database), 'b');

  EXPECT_FALSE(database.Transaction([](db::Handle& transaction) -> Result<void> {
    TRY(db::Save(transaction, Inbound{.Id = 1, .Settings = textOf('c')}));
    EXPECT_EQ(Read(transaction), 'c');
    return Fail("changed my mind");
  }));
  EXPECT_TRUE(Holds(database, 'b'));
  EXPECT_EQ(Read(database), 'b');

  ASSERT_TRUE(db::Save(database, Inbound{.Id = 1}));
  EXPECT_EQ(db::First<Inbound>(database, "")->Settings, "");
}

TEST_P(KeptTextsTest, NoTextTravelsTwice) {
  if (GetParam() == test::Engine::Sqlite) GTEST_SKIP() << "it reads its own files";
  const std::string dsn = FreshVariables().at("TOLVI_DB_DSN");
  const test::PostgresRelay relay;
  db::Database database(db::Postgres(relay.Through(dsn)));
  Prepare(database);
  ASSERT_TRUE(db::Save(database, Inbound{.Id = 1, .Settings = textOf('b')}));
  const auto before = relay.Passed();
  EXPECT_EQ(Read(database), 'b');
  EXPECT_TRUE(Holds(database, 'b'));
  const auto after = relay.Passed();
  EXPECT_LT(after.Sent - before.Sent + after.Received - before.Received, 5000);
}

TEST_ON_BOTH_ENGINES(KeptTextsTest);

}  // namespace
