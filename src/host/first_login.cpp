/*
 * Writes, updates and removes the text file with a new panel's login. The address comes last,
 * behind a fixed separator, so that it can be replaced later without knowing the name or the
 * password.
 */
#include "host/first_login.h"

#include <filesystem>

#include "base/files/files.h"
#include "base/logging/logger.h"

namespace host {
namespace {

// FormatFirstLogin and UpdateFirstLogin must both put this right before the address, or the next
// update can't find where the old one begins.
constexpr std::string_view beforeAddress = "\n\n  ";

std::string pathOf(const Environment& environment) { return environment.GetDBFolderPath() + "/first-login"; }

Result<void> write(const Environment& environment, const std::string& text) {
  return WriteFile(pathOf(environment), text, 0600);
}

}  // namespace

std::string FormatFirstLogin(const FirstLogin& login) {
  return fmt::format("\n    name      {}\n    password  {}{}{}\n\n", login.Name, login.Password,
                     beforeAddress, login.Address);
}

Result<std::string> KeepFirstLogin(const Environment& environment, const FirstLogin& login) {
  TRY(MakeFolder(environment.GetDBFolderPath()));  // may be missing on PostgreSQL
  TRY(write(environment, FormatFirstLogin(login)));
  return pathOf(environment);
}

void UpdateFirstLogin(const Environment& environment, const std::string& address) {
  const auto old = ReadFile(pathOf(environment));
  if (!old) return;
  // Searches from the end, as the address is the last part. Without a separator rfind returns
  // npos, so the whole text stays and the address is appended.
  const std::string login = old->substr(0, old->rfind(beforeAddress));
  const auto written = write(environment, fmt::format("{}{}{}\n\n", login, beforeAddress, address));
  logger::WarnIfFailed(written, "can't update {}", pathOf(environment));
}

void RemoveFirstLogin(const Environment& environment) {
  std::error_code error;
  // A missing file sets no error, so removing twice logs nothing.
  std::filesystem::remove(pathOf(environment), error);
  if (error) logger::Warning("can't remove {}: {}", pathOf(environment), error.message());
}

}  // namespace host
