// Changes of stored data that each database needs once, unlike its schema, which is compared at every start.
#pragma once

#include "db/database.h"

namespace store {

struct Migration {
  const char* Name;  // stored for good
  Result<void> (*Body)(db::Handle& transaction);
};

std::span<const Migration> Migrations();  // in the order in which they run

// Runs those that the database has not had. Each is stored together with its name, or not at all.
Result<void> RunMigrations(db::Database& database, std::span<const Migration> migrations);

// A new database has nothing to change.
Result<void> RecordMigrations(db::Database& database, std::span<const Migration> migrations);

}  // namespace store
