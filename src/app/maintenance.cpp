#include "app/maintenance.h"

#include <filesystem>

#include "changes/inbounds/migrate.h"

namespace app {

void LoadEnvironmentFile(Environment& environment) {
  std::error_code error;
  const std::filesystem::path executable = std::filesystem::read_symlink("/proc/self/exe", error);
  const bool here = std::filesystem::exists(".env", error);
  environment.LoadFile(here ? ".env" : executable.parent_path() / ".env");
}

Result<std::unique_ptr<Storage>> OpenStorage(Environment& environment) {
  LoadEnvironmentFile(environment);
  return Storage::Open(environment);
}

Result<void> MigrateDB(Storage& storage) {
  store::ClientTombstones tombstones(SystemClock);
  store::ClientTables tables(tombstones);
  return changes::MigrateDB(storage.Database, storage.Writer, tables);
}

}  // namespace app
