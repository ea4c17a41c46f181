// Recognizes an uploaded backup, and makes a checked SQLite database of it. Touches nothing that is in use.
#pragma once

#include <string>

#include "base/result.h"

namespace host {

enum class ImportKind { Unrecognized, PgDump, SqliteFile, SqliteDump };

// Decides by the file's first 64 bytes.
Result<ImportKind> SniffUploadKind(const std::string& upload);

// Turns a SqliteFile or SqliteDump into a new database at `staged`, which is undamaged and has all of the
// panel's tables. Both paths must be on one file system. The caller removes `staged`, even after a failure.
Result<void> StageSQLiteUpload(const std::string& upload, ImportKind kind, const std::string& staged);

}  // namespace host
