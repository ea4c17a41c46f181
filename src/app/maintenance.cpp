#include "app/maintenance.h"

#include <filesystem>

#include "base/logger.h"
#include "changes/inbounds/migrate.h"

namespace app {

Result<void> LoadEnvironmentFile(Environment& environment) {
  std::error_code error;
  const std::filesystem::path executable = std::filesystem::read_symlink("/proc/self/exe", error);
  const bool here = std::filesystem::exists(".env", error);
  // The initial base path never comes from the file: a variable that is already set takes precedence.
  environment.Set("TOLVI_INIT_WEB_BASE_PATH", environment.Get("TOLVI_INIT_WEB_BASE_PATH"));
  TRY(environment.LoadFile(here ? ".env" : executable.parent_path() / ".env"));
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
  return changes::MigrateDB(storage.Database, storage.Writer, tables);
}

}  // namespace app
