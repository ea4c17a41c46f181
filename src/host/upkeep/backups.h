// Hands out the whole database as a file, while the panel goes on working. Thread-safe.
//
//   const BackupFile backup = TRY(backups.GetDb(context, ""));
//   TRY(send(backup.Path, backup.Name));
#pragma once

#include "base/files/files.h"
#include "base/limits/places.h"
#include "host/public_address.h"
#include "store/panel/settings.h"

namespace host {

// A temporary file that is removed with this object.
struct BackupFile {
  PrivateFolder Folder;
  std::string Path;
  std::string Name;  // to offer it under; only ASCII letters, digits, "-", "." and "_"
};

class Backups {
 public:
  struct Sources {
    const ::Environment& Environment;
    db::Database& Database;
    const store::Settings& Settings;
    host::PublicAddress& PublicAddress;
  };
  Backups(Sources sources, Clock clock);

  // Returns a SQLite file, or on PostgreSQL an archive of pg_dump, named by BackupFilename. Where pg_dump
  // can't be used, that is a SQLite file, too.
  Result<BackupFile> GetDb(const Context& context, std::string_view requestHost) const;

  // Returns a file for a panel on the other engine: SQL text on SQLite, a SQLite file on PostgreSQL.
  Result<BackupFile> GetMigration() const;

  // Call this before a download, and keep the place until it has ended. Fails while three others are running:
  // each keeps a copy of the whole database on the disk, however slow the line is.
  Result<Places::Place> BeginDownload() const;

  // Returns a name such as "example.org_2026-03-04_050607.db". Without `requestHost`, the panel's domain or
  // public address stands in; looking that up may take seconds.
  std::string BackupFilename(std::string_view requestHost) const;

  // Removes the files of a panel that was killed. Call it before the first backup.
  void RemoveLeftovers() const;

 private:
  Result<BackupFile> backupSQLite(std::string name) const;
  std::string backupHost(std::string_view requestHost) const;

  const Sources sources_;
  const Clock clock_;
  const Places downloads_;
};

}  // namespace host
