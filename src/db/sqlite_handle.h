// Owning wrappers around SQLite's C API, for the sources in db/ that need more than statements.
//
// Never open the file of a database in use in any other way: closing a descriptor drops all of the process's
// locks on the file.
#pragma once

#include <string>

#include <sqlite3.h>

#include "base/c_library.h"
#include "base/result.h"

namespace db {

using SqliteHandle = Owned<sqlite3, sqlite3_close_v2>;
using SqliteStatement = Owned<sqlite3_stmt, sqlite3_finalize>;

enum class SqliteOrigin {
  Own,
  Foreign,  // untrusted: neither its schema nor statements run on it can reach other files
};

// Opens an existing file, with a busy timeout of 10 s.
Result<SqliteHandle> OpenSqlite(const std::string& path, SqliteOrigin origin);

// Describes the handle's last failure, with the system's reason where there is one.
std::string LastSqliteError(sqlite3* handle);

// Creates an empty file that only its owner can read. Returns false if the file exists.
Result<bool> CreateSqliteFile(const std::string& path);

Result<SqliteStatement> PrepareSqlite(sqlite3* handle, std::string_view sql);

// SQLite cuts or deletes the companion files of a database whenever it can do without, and needs as much
// again a moment later. On a full disk somebody else would have that space by then.
//
// From now on the write-ahead log and its index keep their length when SQLite empties them. Applies to all
// databases of this process. Call it before the first one is opened.
void KeepSpaceOfLogs();

}  // namespace db
