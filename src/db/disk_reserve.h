// Space that the panel's database keeps for a disk that others have filled, so that quotas go on ending there
// and edits go on working. Whatever is set free on such a disk belongs to whoever writes first, so all of it
// lies inside the database's own files: pages for new rows, and a log that keeps its length.
//
// Thread-safe. PostgreSQL has to see to its own disk.
#pragma once

#include "base/mutex.h"
#include "db/database.h"

namespace db {

class DiskReserve {
 public:
  // The database is one from SourceOf, and lies in `folder`.
  DiskReserve(Database& database, std::string folder) : database_(database), folder_(std::move(folder)) {}

  // Sets aside what is missing, if as much remains free for others. Call it now and then.
  void Restore();

  enum class Lack { Nothing, Space, Files };

  // Returns what the disk has run out of, or nearly. One without inodes takes no new files, however much
  // space it has.
  Lack Lacks() const;

 private:
  Result<void> restore() REQUIRES(mutex_);

  Database& database_;
  const std::string folder_;
  mutable Mutex mutex_;
  bool isWhole_ GUARDED_BY(mutex_) = true;  // or nothing has told otherwise yet
};

}  // namespace db
