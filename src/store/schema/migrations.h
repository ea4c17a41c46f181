// Data migrations: changes of stored data that run once for each database. The schema needs none, because it
// is compared with the records at every start.
#pragma once

#include "db/database.h"

namespace store {

struct Migration {
  const char* Name;  // recorded in the database, so it must never change
  Result<void> (*Body)(db::Handle& transaction);
};

// Returns all migrations, in the order in which they run.
std::span<const Migration> Migrations();

// Runs the migrations that the database hasn't recorded. Each commits together with the record of its name.
Result<void> RunMigrations(db::Database& database, std::span<const Migration> migrations);

// Records the migrations as done without running them, for a new database.
Result<void> RecordMigrations(db::Database& database, std::span<const Migration> migrations);

}  // namespace store
