// DatabaseTest with the panel's tables and their writer:
//
//   class UsersTest : public test::StoreTest {};
//   TEST_P(UsersTest, ...) { store::Users users(Database(), Writer(), ...); ... }
//   TEST_ON_BOTH_ENGINES(UsersTest);
#pragma once

#include "store/writer.h"
#include "support/database_fixture.h"

namespace test {

class StoreTest : public DatabaseTest {
 protected:
  void SetUp() override;
  void TearDown() override;

  db::Database& Database() { return *database_; }
  store::Writer& Writer() { return *writer_; }

  UnixMs Now = 1'767'225'600'000;  // the time of the writer's clock
  Clock TestClock() {
    return [this] { return Now; };
  }

 private:
  std::optional<db::Database> database_;
  std::optional<store::Writer> writer_;
};

}  // namespace test
