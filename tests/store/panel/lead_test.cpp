/*
 * Checks the list of secrets by which copies of one panel recognize each other. EnsureSecret fills
 * an empty list from what the database holds, so equal users give equal secrets, and AddSecret
 * puts a new one in front.
 */
#include "store/panel/lead.h"

#include "db/record.h"
#include "model/panel/users.h"
#include "store/schema/init.h"
#include "support/store_fixture.h"

namespace {

class LeadTest : public test::DatabaseTest {
 protected:
  std::vector<std::string> secretsOf(db::Database& database) {
    return store::GetStanding(database).value().Secrets;
  }
};

TEST_P(LeadTest, ClonesThatAreUpdatedKnowEachOtherAndNobodyElseDoes) {
  // Equal lists collapse in the set: two clones and one stranger leave two entries.
  std::set<std::vector<std::string>> secrets;
  for (const char* password : {"hash", "hash", "another"}) {
    db::Database database(Fresh());
    ASSERT_TRUE(store::InitDB(database));
    ASSERT_TRUE(
        database.Execute("DELETE FROM settings WHERE key = 'leadSecrets'"));  // as in earlier versions
    ASSERT_TRUE(db::Insert(database, User{.Username = "ann", .Password = password}));
    ASSERT_TRUE(store::EnsureSecret(database));
    secrets.insert(secretsOf(database));
  }
  EXPECT_EQ(secrets.size(), 2U);
}

TEST_P(LeadTest, HoweverManyPasswordsFollowWhatPanelsHaveSharedStays) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::InitDB(database));
  std::vector<std::string> secrets = secretsOf(database);
  // The only secret another panel may know. It has to remain the last entry however many are put
  // before it.
  const std::string shared = secrets.front();
  for (int password = 0; password < 50; ++password) {
    ASSERT_TRUE(store::AddSecret(database));
    EXPECT_EQ(std::ranges::count(secrets, secretsOf(database).front()), 0) << "the latest is new";
    secrets = secretsOf(database);
    EXPECT_EQ(secrets.back(), shared);
  }
}

TEST_ON_BOTH_ENGINES(LeadTest);

}  // namespace
