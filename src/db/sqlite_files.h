// Operations on whole SQLite databases: validating, copying, dumping as SQL and restoring.
//
// Never open, copy or read the file of a database in use as a plain file: take a backup and read that. All
// files created here are readable only by their owner.
#pragma once

#include "db/database.h"

namespace db {

// Runs a full integrity check on a file, which may be untrusted.
Result<void> ValidateSQLiteDB(const std::string& path);

// Fails with Damaged if a quick check finds the file of the open database damaged. Does nothing on
// PostgreSQL.
Result<void> CheckNotDamaged(Database& database);

// Adds to an error that is Damaged which file it is about, and what the operator should do.
Error ToldWhatToDo(const Database& database, Error error);

// Rebuilds the file of the open database, which frees its unused space. Does nothing on PostgreSQL.
Result<void> Vacuum(Database& database);

// Copies a consistent snapshot of the open database to a new file, while other threads continue to write.
// Fails if the destination exists, and on PostgreSQL.
Result<void> BackupSQLite(Database& database, const std::string& destination);

// Writes the database at `path` to a new file as SQL, which RestoreSQLite and SQLite's own shell can read.
Result<void> DumpSQLite(const std::string& path, const std::string& destination);

// Creates a new database from the SQL in the file `dump`, which may be untrusted. A failure leaves no file
// behind.
Result<void> RestoreSQLite(const std::string& dump, const std::string& destination);

// Moves a closed database with its journal files, replacing any database at `to`.
Result<void> MoveSQLite(const std::string& from, const std::string& to);

// Gives a closed database a second name, or copies it where the file system has no hard links. It stays there
// when MoveSQLite replaces the one at `from`. Fails if `to` exists.
Result<void> LinkSQLite(const std::string& from, const std::string& to);

// Removes a closed database with its journal files, which would corrupt a later database of the same name. It
// is not an error if there is none.
Result<void> RemoveSQLite(const std::string& path);

}  // namespace db
