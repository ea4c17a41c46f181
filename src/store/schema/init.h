// Makes a database ready for use when the panel starts.
#pragma once

#include "base/context.h"
#include "db/database.h"

namespace store {

// Returns the database that the environment names, and changes nothing in it. On SQLite, creates its folder;
// on PostgreSQL, waits for its server as InitDB does.
Result<db::Source> FindDatabase(const Environment& environment);

// Connects, creates what the schema lacks and runs the pending data migrations. Reopens a closed database.
// Tries an unreachable PostgreSQL server ten times, sleeping for `pause` in between. Refuses a damaged SQLite
// file.
Result<void> InitDB(db::Database& database, const Context& context = {},
                    std::chrono::milliseconds pause = std::chrono::seconds(2));

}  // namespace store
