#include "app/maintenance.h"

#include <filesystem>

#include "base/logging/logger.h"
#include "changes/inbounds/migrate.h"

namespace app {
namespace {

// Of the program that the Debian package installs. Its commands find the service's database from any folder.
Result<void> loadInstalledFile(Environment& environment) {
  TRY(environment.LoadFile("/etc/default/tolvi"));
  const std::pair<const char*, const char*> folders[] = {{"TOLVI_DB_FOLDER", "/var/lib/tolvi"},
                                                         {"TOLVI_LOG_FOLDER", "/var/lib/tolvi/log"},
                                                         {"TOLVI_BIN_FOLDER", "/var/lib/tolvi/bin"}};
  for (const auto& [variable, folder] : folders)
    if (environment.Get(variable).empty()) environment.Set(variable, folder);
  return {};
}

Result<void> loadDotEnv(Environment& environment, const std::filesystem::path& programFolder) {
  // These never come from the file: a variable that is already set takes precedence.
  for (const char* variable : {"TOLVI_INIT_WEB_BASE_PATH", "TOLVI_LOG_LEVEL", "TOLVI_DEBUG"})
    environment.Set(variable, environment.Get(variable));
  std::error_code error;
  return environment.LoadFile(std::filesystem::exists(".env", error) ? ".env" : programFolder / ".env");
}

}  // namespace

Result<void> LoadEnvironmentFile(Environment& environment) {
  std::error_code error;
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
  const bool isInstalled = program.parent_path() == "/usr/bin";
  TRY(isInstalled ? loadInstalledFile(environment) : loadDotEnv(environment, program.parent_path()));
  environment.Export();
  return {};
}

Result<std::unique_ptr<wiring::Storage>> OpenStorage(Environment& environment) {
  TRY(LoadEnvironmentFile(environment));
  std::error_code error;
  const std::string path = environment.GetDBPath();
  const bool isMissing = !environment.IsPostgres() && !std::filesystem::exists(path, error);
  auto storage = TRY(wiring::Storage::Open(environment));
  if (isMissing) logger::Warning("there was no database at {}, so a new one was made", path);
  return storage;
}

Result<void> MigrateDB(wiring::Storage& storage) {
  store::ClientTombstones tombstones(storage.Now);
  store::ClientTables tables(tombstones);
  return changes::MigrateDB(storage.Database, storage.Writer, tables, storage.Settings);
}

}  // namespace app
