/*
 * Builds a fresh database, then the writer on top of it, then the tables, and takes writer and
 * database down in reverse order.
 */
#include "support/store_fixture.h"

#include "store/schema/tables.h"

namespace test {

void StoreTest::SetUp() {
  DatabaseTest::SetUp();
  // A skip in the base class returns here normally, without a database to open.
  if (IsSkipped()) return;
  database_.emplace(Fresh());
  writer_.emplace(*database_, TestClock());
  ASSERT_TRUE(store::PrepareSchema(*database_));
}

void StoreTest::TearDown() {
  writer_.reset();
  database_.reset();
  DatabaseTest::TearDown();
}

}  // namespace test
