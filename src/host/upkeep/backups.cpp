/*
 * Writes copies of the whole database into private folders beside it, and hands each out as a
 * BackupFile that owns its folder. GetDb prefers the engine's own format and falls back to
 * GetMigration where pg_dump can't serve; GetMigration converts to the format of the other engine.
 * Neither of them limits how many copies exist at once, so callers take a place with BeginDownload
 * first.
 */
#include "host/upkeep/backups.h"

#include <filesystem>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "db/postgres_sessions.h"
#include "db/postgres_tools.h"
#include "db/sqlite_files.h"
#include "net/url.h"
#include "store/schema/copies.h"

namespace host {
namespace {

// RemoveLeftovers goes by this prefix, which the folders of running backups bear as well. That is
// why it has to come before the first of them.
constexpr const char* folderPrefix = ".tolvi-backup-";
constexpr std::size_t mostDownloads = 3;

std::string_view trimAny(std::string_view text, std::string_view characters) {
  // If the text consists of nothing but these characters, the search gives npos, which the minimum
  // turns into the full length. On the empty rest, npos + 1 wraps around to 0, so the result is
  // empty.
  text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
  return text.substr(0, text.find_last_not_of(characters) + 1);
}

// Turns a host into a part of a file name: "[2001:db8::1]" becomes "2001-db8--1". It advances by
// whole characters, so that a letter of several bytes gives one hyphen, and by at least one byte,
// so that the loop ends. Dots and hyphens at the ends are dropped, lest the name begin with a dot.
std::string sanitizeBackupHost(std::string_view host) {
  std::string safe;
  for (host = trimAny(host, "[]"); !host.empty();) {
    const unsigned char c = host.front();
    safe += std::isalnum(c) || c == '.' || c == '_' ? host.front() : '-';
    host.remove_prefix(std::max<std::size_t>(CharacterSize(host), 1));
  }
  const std::string_view trimmed = trimAny(safe, ".-");
  return std::string(trimmed.empty() ? "tolvi" : trimmed);
}

BackupFile fileIn(PrivateFolder folder, const char* fileName, std::string name) {
  // The path is built before the folder is moved into the result, since a moved folder may no
  // longer know it.
  std::string path = folder.Path() + "/" + fileName;
  return {.Folder = std::move(folder), .Path = std::move(path), .Name = std::move(name)};
}

// Beside the database: the system's temporary folder may be too small, and nobody would empty it if the panel
// is killed.
Result<PrivateFolder> newFolder(const Environment& environment) {
  TRY(MakeFolder(environment.GetDBFolderPath()));  // may be missing on PostgreSQL
  return PrivateFolder::CreateIn(environment.GetDBFolderPath(), folderPrefix);
}

}  // namespace

Backups::Backups(Sources sources, Clock clock)
    : sources_(sources), clock_(std::move(clock)), downloads_(mostDownloads, mostDownloads) {}

Result<Places::Place> Backups::BeginDownload() const {
  Places::Place place = downloads_.Take("");
  if (!place)
    return Fail("{} backups are being downloaded already; try again when one has ended", mostDownloads);
  return place;
}

Result<BackupFile> Backups::GetDb(const Context& context, std::string_view requestHost) const {
  if (!sources_.Database.IsPostgres()) return backupSQLite(BackupFilename(requestHost));
  sources_.Database.CloseIdle();  // the server may allow no further connection
  const std::string dsn = sources_.Environment.GetDBDSN();
  const std::string name = BackupFilename(requestHost);
  if (!TRY(db::IsPooled(dsn))) {
    BackupFile file = fileIn(TRY(newFolder(sources_.Environment)), "backup.dump", name);
    const Result<void> dumped = db::DumpPostgres(context, dsn, file.Path);
    if (dumped) return file;
    // Only CannotDump leads on to the SQLite file; any other error ends the backup. The folder of
    // the failed dump is removed at the end of this block, before the next copy needs the space.
    if (!dumped.error().Is(db::CannotDump)) return tl::unexpected(dumped.error());
    logger::Debug("the backup is a SQLite file: {}", dumped.error().Text);
  }
  BackupFile file = TRY(GetMigration());
  // The name was made for an archive of pg_dump, but the content is now SQLite, so ".dump" gives
  // way to ".db".
  file.Name = std::filesystem::path(name).replace_extension("db");
  return file;
}

Result<BackupFile> Backups::GetMigration() const {
  if (sources_.Database.IsPostgres()) {
    PrivateFolder folder = TRY(newFolder(sources_.Environment));
    BackupFile file = fileIn(std::move(folder), "tolvi.db", "tolvi.db");
    TRY(store::ExportPostgresToSQLite(sources_.Environment.GetDBDSN(), file.Path));
    return file;
  }
  BackupFile file = TRY(backupSQLite("tolvi.dump"));
  // The text is made from the finished copy, not from the database in use. Both files lie in the
  // same folder and go with it, so until then the disk has to hold the two of them.
  const std::string copy = std::exchange(file.Path, file.Folder.Path() + "/tolvi.dump");
  TRY(db::DumpSQLite(copy, file.Path));
  return file;
}

Result<BackupFile> Backups::backupSQLite(std::string name) const {
  PrivateFolder folder = TRY(newFolder(sources_.Environment));
  BackupFile file = fileIn(std::move(folder), "backup.db", std::move(name));
  TRY(db::BackupSQLite(sources_.Database, file.Path));
  return file;
}

std::string Backups::BackupFilename(std::string_view requestHost) const {
  const CivilTime now = TimeZone().At(clock_());
  return fmt::format("{}_{:04}-{:02}-{:02}_{:02}{:02}{:02}.{}", sanitizeBackupHost(backupHost(requestHost)),
                     now.Year, now.Month, now.Day, now.Hour, now.Minute, now.Second,
                     sources_.Database.IsPostgres() ? "dump" : "db");
}

// Tries the cheap sources first: the host of the request, then the domain in the settings, and
// only then the public addresses, IPv4 before IPv6. A setting that can't be read counts as empty,
// so a backup doesn't fail for want of a name.
std::string Backups::backupHost(std::string_view requestHost) const {
  if (std::string host = net::HostWithoutPort(Trim(requestHost)); !host.empty()) return host;
  if (std::string domain = Trim(sources_.Settings.Get<&AllSetting::WebDomain>().value_or(""));
      !domain.empty())
    return domain;
  const PublicIPs addresses = sources_.PublicAddress.Resolve();
  for (const std::string& address : {addresses.IPv4, addresses.IPv6})
    if (!address.empty() && address != "N/A") return address;
  return "";
}

void Backups::RemoveLeftovers() const {
  PrivateFolder::RemoveAllIn(sources_.Environment.GetDBFolderPath(), folderPrefix);
}

}  // namespace host
