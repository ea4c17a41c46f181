// The sessions that a PostgreSQL server has with the panel and with other programs.
#pragma once

#include "db/handle.h"

namespace db {

// The server is there, but allows no further connection for now.
inline constexpr ErrorKind Crowded;

// Whether the DSN leads to a connection pooler, which may hand each session to others after a transaction.
// Programs such as pg_dump would leave their settings in the panel's sessions.
Result<bool> IsPooled(const std::string& dsn);

// Among several servers, Postgres(dsn) takes the one that writes. Returns a DSN that also takes a standby if
// that one doesn't answer now.
std::string ForReading(const std::string& dsn);

// Whether the server has ended a connection that Postgres(dsn).Open has made. Asks nobody, so it can be
// called often. No statement may be under way.
bool HasEnded(const Handle& connection);

// SQL for what tells a row of pg_stat_activity apart for people, such as "pg_dump (process 71 of postgres)".
inline constexpr std::string_view SessionName =
    "concat_ws(' ', nullif(application_name, ''), '(process', pid, 'of', usename || ')')";

// Call this before the panel's tables are replaced, while the panel itself doesn't use them. Ends sessions
// that the panel has left, as their statements may still wait for a lock and would then write into the new
// tables. Fails, and names the program, if another one uses the tables.
Result<void> FreeTables(Handle& connection);

}  // namespace db
