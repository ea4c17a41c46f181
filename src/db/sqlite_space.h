// Keeps the space of SQLite's companion files on the disk. SQLite cuts or deletes them whenever it can do
// without, and needs as much again a moment later. On a full disk somebody else would have it by then.
#pragma once

namespace db {

// From now on the write-ahead log and its index keep their length when SQLite empties them. Applies to all
// databases of this process. Call it before the first one is opened.
void KeepSpaceOfLogs();

}  // namespace db
