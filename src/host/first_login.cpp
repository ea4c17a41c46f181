#include "host/first_login.h"

#include <filesystem>

#include "base/files.h"
#include "base/logger.h"

namespace host {
namespace {

std::string pathOf(const Environment& environment) { return environment.GetDBFolderPath() + "/first-login"; }

}  // namespace

Result<void> KeepFirstLogin(const Environment& environment, const std::string& login) {
  TRY(MakeFolder(environment.GetDBFolderPath()));  // may be missing on PostgreSQL
  return WriteFile(pathOf(environment), login, 0600);
}

void RemoveFirstLogin(const Environment& environment) {
  std::error_code error;
  std::filesystem::remove(pathOf(environment), error);
  if (error) logger::Warning("can't remove {}: {}", pathOf(environment), error.message());
}

}  // namespace host
