// SQLite's own handle, for the sources of this folder that need more than statements.
//
// Never open a database's file in another way while it is in use: closing a descriptor drops the process's
// locks on it.
#pragma once

#include <memory>
#include <string>

#include <sqlite3.h>

#include "base/result.h"

namespace db {

struct CloseSqlite {
  void operator()(sqlite3* handle) const { sqlite3_close_v2(handle); }
};
using SqliteHandle = std::unique_ptr<sqlite3, CloseSqlite>;

struct FinalizeSqlite {
  void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
using SqliteStatement = std::unique_ptr<sqlite3_stmt, FinalizeSqlite>;

enum class SqliteOrigin {
  Own,
  Foreign,  // what the file or its statements ask for reaches no other file
};

// The file must exist. Waits for locks of others for at most 10 s.
Result<SqliteHandle> OpenSqlite(const std::string& path, SqliteOrigin origin);

// An empty file that only its owner may read. Answers false when there is one already.
Result<bool> CreateSqliteFile(const std::string& path);

Result<SqliteStatement> PrepareSqlite(sqlite3* handle, std::string_view sql);

}  // namespace db
