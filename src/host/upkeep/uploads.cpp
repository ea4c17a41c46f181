#include <filesystem>
#include <fstream>

#include <sys/stat.h>

#include "db/sqlite_files.h"
#include "host/upkeep/import.h"
#include "store/schema/copies.h"

namespace host {
namespace {

using namespace std::string_view_literals;

constexpr std::size_t sniffedBytes = 64;
constexpr std::uintmax_t largestDump = 1 << 30;  // it is read into memory

ImportKind sniffImportKind(std::string_view head) {
  constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
  if (head.starts_with("PGDMP")) return ImportKind::PgDump;
  if (head.starts_with("SQLite format 3\0"sv)) return ImportKind::SqliteFile;
  if (head.starts_with(byteOrderMark)) head.remove_prefix(byteOrderMark.size());
  head.remove_prefix(std::min(head.find_first_not_of(" \t\r\n"), head.size()));
  if (head.starts_with("PRAGMA") || head.starts_with("BEGIN TRANSACTION")) return ImportKind::SqliteDump;
  return ImportKind::Unrecognized;
}

Result<void> rebuild(const std::string& dump, const std::string& staged) {
  if (std::error_code error; std::filesystem::file_size(dump, error) > largestDump && !error)
    return Fail("the dump exceeds {} bytes", largestDump);
  return db::RestoreSQLite(dump, staged);
}

Result<void> move(const std::string& upload, const std::string& staged) {
  if (::chmod(upload.c_str(), 0600) != 0) return Fail("chmod {}: {}", upload, std::strerror(errno));
  return db::MoveSQLite(upload, staged);
}

}  // namespace

Result<ImportKind> SniffUploadKind(const std::string& upload) {
  if (std::error_code error; !std::filesystem::is_regular_file(upload, error))
    return Fail("Error reading uploaded file: {} is not a regular file", upload);
  std::ifstream file(upload, std::ios::binary);
  char head[sniffedBytes];
  if (!file.read(head, sizeof head) && !file.eof())
    return Fail("Error reading uploaded file: {}", std::generic_category().message(errno));
  return sniffImportKind({head, static_cast<std::size_t>(file.gcount())});
}

Result<void> StageSQLiteUpload(const std::string& upload, ImportKind kind, const std::string& staged) {
  if (kind == ImportKind::SqliteDump)
    TRY(Wrap(rebuild(upload, staged), "Error rebuilding a SQLite database from the migration dump"));
  else TRY(Wrap(move(upload, staged), "Error saving db"));
  TRY(Wrap(db::ValidateSQLiteDB(staged), "Invalid or corrupt db file"));
  return Wrap(store::PrepareSQLiteForMigration(staged), "This file cannot be imported");
}

}  // namespace host
