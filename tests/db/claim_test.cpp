#include "db/claim.h"

#include <gtest/gtest.h>

#include "base/environment.h"
#include "db/database.h"

namespace {

TEST(ClaimTest, DoesNotKeepPostgresFromRemovingDeadRows) {
  const char* dsn = std::getenv("TEST_POSTGRES_DSN");
  if (!dsn) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
  const Environment environment(
      {{"TOLVI_DB_TYPE", "postgres"}, {"TOLVI_DB_DSN", std::string(dsn) + " application_name=claim"}});
  const db::Claim claim = db::Claim::Take(environment).value();
  db::Database database{db::Postgres(dsn)};
  const auto snapshots = database.Query<bool>(
      "SELECT backend_xmin IS NOT NULL FROM pg_stat_activity WHERE application_name = 'claim'");
  EXPECT_EQ(snapshots.value(), std::vector{false});
}

}  // namespace
