// The panel's whole database, moved from one engine to the other.
#pragma once

#include <string>

#include "base/result.h"

namespace store {

// Makes an uploaded SQLite file ready to be taken over. Fails when it holds no panel's data.
Result<void> PrepareSQLiteForMigration(const std::string& path);

// Replaces all rows in the PostgreSQL database with those of a prepared SQLite file, or leaves them as they
// were. Tells its progress on standard error.
Result<void> MigrateData(const std::string& sqlitePath, const std::string& dsn);

// Writes the PostgreSQL database, as it is at one moment, into a SQLite file in place of what is there.
Result<void> ExportPostgresToSQLite(const std::string& dsn, const std::string& destination);

}  // namespace store
