// Makes a database ready for use when the panel starts.
#pragma once

#include "base/threads/context.h"
#include "db/database.h"

namespace store {

// Returns the database that the environment names. Only creates the folder of an SQLite database.
Result<db::Source> FindDatabase(const Environment& environment);

inline constexpr std::chrono::seconds UsualPause(2);

// Waits for an unreachable PostgreSQL server as InitDB does, and changes nothing in the database.
Result<void> AwaitServer(const db::Source& source);

// Connects, creates what the schema lacks and runs the pending data migrations. Reopens a closed database.
// Tries an unreachable PostgreSQL server ten times, sleeping for `pause` in between. Refuses a damaged SQLite
// file.
Result<void> InitDB(db::Database& database, const Context& context = {},
                    std::chrono::milliseconds pause = UsualPause);

}  // namespace store
