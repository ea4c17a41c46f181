// Data migrations: changes of data that earlier versions have stored. The schema needs none, because it is
// compared with the records at every start.
//
// The database records only the latest migration. An operator may go back to an older version, which misses
// its own and records them again. So wherever there are others beside the latest, an older version has
// written since.
#pragma once

#include "db/database.h"

namespace store {

struct Migration {
  enum class Runs { Once, AfterEachOlderVersion };

  const char* Name;  // recorded in the database, so it must never change
  Result<void> (*Body)(db::Handle& transaction);  // changes nothing where it has run already
  Runs When = Runs::Once;
};

// Returns all migrations, in the order in which they run.
std::span<const Migration> Migrations();

// Runs the migrations that the database needs, all of them or none.
Result<void> RunMigrations(db::Database& database, std::span<const Migration> migrations);

// Records the migrations as done without running them, for a new database.
Result<void> RecordMigrations(db::Database& database, std::span<const Migration> migrations);

}  // namespace store
