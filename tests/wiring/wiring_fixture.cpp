/*
 * Builds and removes the storage around each database test, with the fixture's own variables as
 * its clock.
 */
#include "wiring/wiring_fixture.h"

#include "store/schema/tables.h"

namespace test {

Environment EnvironmentIn(const std::string& folder) {
  return Environment({{"TOLVI_DB_FOLDER", folder},
                      {"TOLVI_BIN_FOLDER", folder},
                      {"TOLVI_LOG_FOLDER", folder},
                      {"TOLVI_IPV4_ECHO", ""},
                      {"TOLVI_IPV6_ECHO", ""}});
}

void WiringTest::SetUp() {
  DatabaseTest::SetUp();
  // The base can skip a test, and then no storage is built.
  if (IsSkipped()) return;
  storage_.emplace(
      environment_, Codec(), Fresh(), [this] { return Now; }, [this] { return Doubt.value_or(Now); });
  ASSERT_TRUE(store::PrepareSchema(Database()));
}

void WiringTest::TearDown() {
  // The storage goes before the base cleans up the database it uses.
  storage_.reset();
  DatabaseTest::TearDown();
}

}  // namespace test
