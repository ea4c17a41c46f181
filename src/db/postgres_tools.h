// Archives of the schema that holds the panel's tables, made and restored by pg_dump and pg_restore from the
// search path. The database may hold others, which the panel can't even read.
//
// The programs get the connection through their environment, never on their command line. Error messages
// contain no part of the DSN.
#pragma once

#include <map>
#include <set>

#include "base/threads/context.h"
#include "db/handle.h"

namespace db {

struct PgConnection {
  std::map<std::string, std::string> Environment;  // PGHOST, PGPASSWORD and so on, as far as the DSN has them
  std::string Database;
};

// Returns what leads the programs to the database that db::Postgres opens for this DSN.
Result<PgConnection> PgConnEnv(const std::string& dsn);

// There is no pg_dump here, or it is older than the server.
inline constexpr ErrorKind CannotDump;

// Writes an archive in the custom format to the file `destination`.
Result<void> DumpPostgres(const Context& context, const std::string& dsn, const std::string& destination);

// Reads the whole archive without changing anything, and returns the tables whose rows RestorePostgres would
// put into the schema that `database` uses. Fails if the archive is damaged or too new for pg_restore.
Result<std::set<std::string>> InspectPostgresArchive(Handle& database, const std::string& archive);

// Replaces the tables that the archive holds, in one transaction. The schema itself stays, with what others
// have in it. It waits for other open transactions.
Result<void> RestorePostgres(const std::string& dsn, const std::string& archive);

// Explains why the pg_restore of `version`, which may be "", printed `errors` for an archive.
Error PgRestoreReadFailureError(const std::string& errors, const std::string& version);

}  // namespace db
