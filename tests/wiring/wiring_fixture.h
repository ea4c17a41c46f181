// DatabaseTest with the lowest wing, for tests that build further wings on it:
//
//   wiring::Wings wings(Storage(), {}, &router);
//
// Its tables are empty, and its folders are temporary ones without a core.
#pragma once

#include "support/database_fixture.h"
#include "support/temporary_folder.h"
#include "wiring/storage.h"

namespace test {

// Returns the environment of a panel that keeps its files in `folder` and contacts no other machine.
Environment EnvironmentIn(const std::string& folder);

class WiringTest : public DatabaseTest {
 protected:
  void SetUp() override;
  void TearDown() override;

  wiring::Storage& Storage() { return *storage_; }
  db::Database& Database() { return storage_->Database; }
  store::Writer& Writer() { return storage_->Writer; }
  store::Settings& Settings() { return storage_->Settings; }

  // Call it in the constructor, as services read their variables when they are built.
  void SetVariable(const std::string& name, std::string value) { environment_.Set(name, std::move(value)); }

  UnixMs Now = 1'767'225'600'000;  // what the storage's clock says
  std::optional<Present> Doubt;  // what is known about the time while that clock is in doubt

 private:
  const TemporaryFolder folder_;
  Environment environment_ = EnvironmentIn(folder_.Path());
  std::optional<wiring::Storage> storage_;
};

}  // namespace test
