#include "db/sqlite_handle.h"

#include <cerrno>
#include <cstring>

#include <sys/stat.h>

#include "base/text/text.h"

namespace db {
namespace {

bool configure() {
  // Its statistics of memory would take one mutex of the process for each allocation.
  sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
  KeepSpaceOfLogs();
  return true;
}

}  // namespace

Result<SqliteHandle> OpenSqlite(const std::string& path, SqliteOrigin origin) {
  [[maybe_unused]] static const bool isConfigured = configure();
  sqlite3* opened = nullptr;
  const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE;
  const int code = sqlite3_open_v2(path.c_str(), &opened, flags, nullptr);
  SqliteHandle handle(opened);
  if (code != SQLITE_OK) return Fail("open {}: {}", path, LastSqliteError(opened));
  sqlite3_busy_timeout(opened, 10'000);
  // Even the panel's own file may once have been an upload.
  sqlite3_db_config(opened, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
  if (origin == SqliteOrigin::Foreign) {
    sqlite3_db_config(opened, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
    sqlite3_limit(opened, SQLITE_LIMIT_ATTACHED, 0);
  }
  return handle;
}

std::string LastSqliteError(sqlite3* handle) {
  const std::string text = sqlite3_errmsg(handle);
  const int code = sqlite3_extended_errcode(handle);
  if (code == SQLITE_READONLY_DIRECTORY) return text + ": its folder is not writable";
  // SQLite calls it a "disk I/O error" when the disk is full.
  const bool isOfSystem = (code & 0xff) == SQLITE_IOERR || (code & 0xff) == SQLITE_CANTOPEN;
  const int cause = isOfSystem ? sqlite3_system_errno(handle) : 0;
  return cause ? text + ": " + LowerAscii(strerrordesc_np(cause)) : text;
}

// Uses mknod because closing a descriptor would drop SQLite's locks on an existing file.
Result<bool> CreateSqliteFile(const std::string& path) {
  if (mknod(path.c_str(), S_IFREG | 0600, 0) == 0) return true;
  if (errno == EEXIST) return false;
  return Fail("create {}: {}", path, std::strerror(errno));
}

Result<SqliteStatement> PrepareSqlite(sqlite3* handle, std::string_view sql) {
  sqlite3_stmt* statement = nullptr;
  if (sqlite3_prepare_v2(handle, sql.data(), static_cast<int>(sql.size()), &statement, nullptr) != SQLITE_OK)
    return Fail("{}", sqlite3_errmsg(handle));
  return SqliteStatement(statement);
}

}  // namespace db
