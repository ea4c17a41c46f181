// Data migrations: changes of data that earlier releases have stored. The schema needs none, because it is
// compared with the records at every start.
//
// Each names the last release whose data it mends, and runs on what that one or an earlier one wrote. An
// operator may go back to a release for a while, and then it runs again.
#pragma once

#include "db/database.h"

namespace store {

struct Migration {
  const char* Name;
  Result<void> (*Body)(db::Handle& transaction);  // changes nothing where it has run already
  const char* LastRelease;  // whose data it mends, in the form of ReleaseBehind
};

// Returns all migrations, in the order in which they run.
std::span<const Migration> Migrations();

// Returns the day of the release that wrote the database last, such as "2026-12-29"; "" if that was before
// the first one, and "later" if it was this version or a later one. So the earlier release is the smaller
// text.
Result<std::string> ReleaseBehind(db::Handle& handle);

// Runs the migrations that the database needs, all of them or none.
Result<void> RunMigrations(db::Database& database, std::span<const Migration> migrations);

// Notes that a new database needs no migration.
Result<void> MarkAsMigrated(db::Handle& handle);

}  // namespace store
