// Replaces the whole database with an uploaded backup, or parts the panel from a copy of its database that
// runs elsewhere. Thread-safe; imports take turns.
//
//   const Upload upload = TRY(import.NewUpload());
//   TRY(receive(upload.Path, upload.Room));
//   TRY(import.ImportDB(upload, HostSettings::Keep, Purpose::TakeOver));
//
// The upload is checked and prepared first, and then takes the database's place in one step: a failure or a
// kill leaves the old database or the new one. See db::Database::Replace for those who use it meanwhile. The
// core serves the old clients until the new database is in place.
#pragma once

#include <string>

#include "base/files/files.h"
#include "base/process/environment.h"
#include "base/result.h"
#include "base/secrets/sealing.h"
#include "db/database.h"
#include "host/upkeep/installed_core.h"
#include "store/panel/settings.h"

namespace host {

// What an uploaded backup is.
enum class ImportKind { Unrecognized, PgDump, SqliteFile, SqliteDump };

// Decides by the file's first 64 bytes.
Result<ImportKind> SniffUploadKind(const std::string& upload);

// Turns a SqliteFile or SqliteDump into a new database at `staged`, which is undamaged and has all of the
// panel's tables. Both paths must be on one file system. The caller removes `staged`, even after a failure.
Result<void> StageSQLiteUpload(const std::string& upload, ImportKind kind, const std::string& staged);

// A place for an uploaded file, which is removed with this object.
struct Upload {
  PrivateFolder Folder;
  std::string Path;
  std::size_t Room;  // the most bytes to accept, so that the disk doesn't fill up
};

// What becomes of the settings that belong to this machine; see store/panel/host_bound.h.
enum class HostSettings { Keep, Replace };

// What a backup is restored for. A copy for trying leads no nodes and runs no bots; see store/panel/lead.h.
enum class Purpose { TakeOver, Trial };

// The database was replaced, and a later step has failed.
inline constexpr ErrorKind ImportStands;

class Import {
 public:
  struct Sources {
    const ::Environment& Environment;
    db::Database& Database;
    store::Writer& Writer;
    const store::Settings& Settings;
    const ::Codec& Codec;
    InstalledCore& Core;
  };
  struct Hooks {
    // Brings the data of a database that nobody else uses into today's form. Logs its own failures.
    std::function<void(db::Database&)> Migrate;

    // See db::Database::Replacement::Forget. Called before the core is restarted.
    std::function<void()> DatabaseReplaced;

    // Starts what DatabaseReplaced has stopped. Called when the core has been restarted, or didn't start.
    std::function<void()> ServeAgain;
  };
  Import(Sources sources, Hooks hooks) : sources_(sources), hooks_(std::move(hooks)) {}

  Result<Upload> NewUpload() const;

  // Takes a SQLite file or SQL text, and on PostgreSQL also an archive of pg_dump. Restarts the core if there
  // is one; fails with ImportStands if it doesn't start. After that, as after a success, the caller restarts
  // the web server, whose settings may have changed.
  Result<void> ImportDB(const Upload& upload, HostSettings hostSettings, Purpose purpose);

  // Makes a panel of its own of one that another panel on a copy of its database has replaced, or that is a
  // copy for trying. Its nodes, bots, mails and tunnels are left to the other one, which hears nothing of it.
  // Fails if this panel leads. After a success, the caller restarts the web server.
  Result<void> GoOnAlone();

  // Removes the files of a panel that was killed. Call it before the first import.
  void RemoveLeftovers() const;

 private:
  struct Kept;

  Result<void> importSQLite(const Upload& upload, ImportKind kind, const Kept& kept);
  Result<void> swapFiles(const std::string& staged, const std::string& fallback);
  Result<void> importIntoPostgres(const Upload& upload, ImportKind kind, const Kept& kept);

  Kept capture(HostSettings hostSettings, Purpose purpose) const;
  Result<void> stageArchive(const Upload& upload, const std::string& staged) const;
  Result<void> stage(const Upload& upload, ImportKind kind, const std::string& staged,
                     const Kept& kept) const;
  Result<void> adopt(db::Database& imported, const Kept& kept) const;
  static Result<void> beginLead(db::Handle& imported, const Kept& kept);
  Result<void> restartCore() const;

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace host
