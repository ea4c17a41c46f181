// Copies the panel's whole database from one engine to the other.
#pragma once

#include <set>
#include <string>

#include "db/handle.h"

namespace store {

// Fails unless these are the names of the tables of a panel's database, of whatever version.
Result<void> CheckPanelTables(const std::set<std::string>& tables);

// Brings the schema of an uploaded SQLite file up to date, and drops its triggers and views. Fails if the
// file is not a panel's database.
Result<void> PrepareSQLiteForMigration(const std::string& path);

// Replaces all rows of the PostgreSQL database with those of a prepared SQLite file, in one transaction.
// Prints its progress to standard error.
Result<void> MigrateData(const std::string& sqlitePath, const std::string& dsn);

// Makes a SQLite file, as PrepareSQLiteForMigration leaves it, of an archive of pg_dump. Takes nothing but
// the rows of the panel's tables in this schema.
Result<void> ConvertPostgresArchive(const std::string& archive, const std::string& schema,
                                    const std::string& destination);

// Writes a consistent snapshot of the PostgreSQL database to a SQLite file, replacing any file there.
Result<void> ExportPostgresToSQLite(const std::string& dsn, const std::string& destination);

}  // namespace store
