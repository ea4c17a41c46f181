/*
 * Leaves a note in the table restore_note before pg_restore runs and works it off afterwards.
 * NoteRestore writes the id of the settings table, the table names and the kept settings in one
 * transaction. FinishRestore reads them back and compares the id with the present one, which tells
 * whether there is work for carryOut. That work and the dropping of the note share a transaction,
 * so a failed attempt leaves the note in place for the next.
 */
#include "store/panel/restore_note.h"

#include "db/schema.h"
#include "store/schema/tables.h"

namespace store {
namespace {

struct Note {
  std::string SettingsTableId;
  std::set<std::string> ArchiveTables;
  std::optional<HostBoundSettings> Kept;
};

// pg_restore creates each table anew, which gives it another id.
Result<std::string> settingsTableId(db::Handle& handle) {
  // to_regclass yields NULL for a table that doesn't exist, and COALESCE makes that "", so there
  // is one row for at(0) in either case.
  return TRY(handle.Query<std::string>("SELECT COALESCE(to_regclass('settings')::oid::text, '')")).at(0);
}

Result<void> write(db::Handle& transaction, const Note& note) {
  TRY(transaction.Execute("DROP TABLE IF EXISTS restore_note"));
  TRY(transaction.Execute("CREATE TABLE restore_note(kind TEXT, name TEXT, value TEXT)"));
  const auto add = [&](const std::string& kind, const std::string& name, const std::string& value) {
    return transaction.Execute("INSERT INTO restore_note VALUES(?, ?, ?)", kind, name, value);
  };
  TRY(add("id", "", note.SettingsTableId));
  for (const std::string& table : note.ArchiveTables) TRY(add("table", table, ""));
  if (!note.Kept) return {};
  // A row that only marks that settings were kept. Without it, an empty map would be read back as
  // nullopt.
  TRY(add("keep", "", ""));
  for (const auto& [key, value] : *note.Kept) TRY(add("setting", key, value));
  return {};
}

Result<Note> read(db::Handle& handle) {
  const auto rows = TRY(
      (handle.Query<std::string, std::string, std::string>("SELECT kind, name, value FROM restore_note")));
  Note note;
  HostBoundSettings settings;
  bool keeps = false;
  // The query sets no order, so the settings are gathered apart until the "keep" row has had its
  // chance to turn up.
  for (const auto& [kind, name, value] : rows) {
    if (kind == "id") note.SettingsTableId = value;
    if (kind == "table") note.ArchiveTables.insert(name);
    if (kind == "keep") keeps = true;
    if (kind == "setting") settings[name] = value;
  }
  if (keeps) note.Kept = std::move(settings);
  return note;
}

Result<void> carryOut(db::Handle& transaction, const Note& note) {
  // The archive of an older version lacks some tables, and pg_restore leaves their rows.
  for (const db::Table* table : Tables())
    if (!note.ArchiveTables.contains(table->Name) && TRY(db::HasTable(transaction, table->Name)))
      TRY(transaction.Execute("DELETE FROM " + table->Name));
  return note.Kept ? RestoreHostBoundSettings(transaction, *note.Kept) : Result<void>();
}

}  // namespace

Result<void> NoteRestore(db::Database& database, const std::set<std::string>& archiveTables,
                         const std::optional<HostBoundSettings>& kept) {
  const std::string id = TRY(settingsTableId(database));
  const Note note{.SettingsTableId = id, .ArchiveTables = archiveTables, .Kept = kept};
  return database.Transaction([&](db::Handle& transaction) { return write(transaction, note); });
}

Result<bool> FinishRestore(db::Database& database) {
  if (!TRY(db::HasTable(database, "restore_note"))) return false;
  const Note note = TRY(read(database));
  // If "16402" was noted and the id is now "16980", the table was created anew. An equal id means
  // that the restore didn't commit, and then the note is dropped without touching the data.
  const bool wasRestored = TRY(settingsTableId(database)) != note.SettingsTableId;
  TRY(database.Transaction([&](db::Handle& transaction) -> Result<void> {
    if (wasRestored) TRY(carryOut(transaction, note));
    return transaction.Execute("DROP TABLE restore_note");
  }));
  return wasRestored;
}

}  // namespace store
