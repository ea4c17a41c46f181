// Whole SQLite databases as files: checked, copied, written as text and read back.
//
// A database in use must not be opened, copied or read as a plain file: take a backup and read that. All
// files made here may be read by their owner only.
#pragma once

#include "db/database.h"

namespace db {

// Reads the whole file, which may come from anybody.
Result<void> ValidateSQLiteDB(const std::string& path);

// Fails if a quick check finds the file of the open database damaged. Does nothing on PostgreSQL.
Result<void> CheckNotDamaged(Database& database);

// Rebuilds the file of the open database, which frees its unused space. Does nothing on PostgreSQL.
Result<void> Vacuum(Database& database);

// Copies the open database into a new file, as it is at one moment, while others go on writing.
Result<void> BackupSQLite(Database& database, const std::string& destination);

// The database as SQL text, which RestoreSQLite and SQLite's own shell read.
Result<std::string> DumpSQLiteToBytes(const std::string& path);
Result<void> DumpSQLite(const std::string& path, const std::string& destination);  // a new file

// Makes a new database of such a text, which may come from anybody. Nothing stays when it fails.
Result<void> RestoreSQLite(const std::string& dump, const std::string& destination);

// For a closed database: with it go the files beside it, which would spoil another one of that name.
Result<void> MoveSQLite(const std::string& from,
                        const std::string& to);  // takes the place of one that is there
Result<void> RemoveSQLite(const std::string& path);  // no failure when there is none

}  // namespace db
