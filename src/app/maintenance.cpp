#include "app/maintenance.h"

#include <filesystem>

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

Result<void> MigrateDB(Storage&) {
  return Fail("inbounds and clients can't be migrated: this build lacks the inbound service");
}

}  // namespace app
