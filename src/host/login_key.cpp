/*
 * Reads the login key from its file, or draws a fresh one and tries to store it if the file is
 * missing, unreadable or of the wrong length.
 */
#include "host/login_key.h"

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/random.h"

namespace host {
namespace {

constexpr std::size_t length = 32;

Result<void> store(const std::string& folder, const std::string& path, const std::string& key) {
  TRY(MakeFolder(folder));  // may be missing on PostgreSQL
  return WriteFile(path, key, 0600);
}

}  // namespace

std::string LoadLoginKey(const Environment& environment) {
  const std::string folder = environment.GetDBFolderPath();
  const std::string path = folder + "/login-key";
  const auto stored = ReadFile(path);
  // A file of another length, such as one cut short, counts as no key and is replaced without a
  // warning.
  if (stored && stored->size() == length) return *stored;
  if (!stored && !stored.error().Is(FileMissing))
    logger::Warning("the key of the logins can't be read, so everybody has to log in again: {}",
                    stored.error().Text);
  std::string fresh = RandomText(length);
  logger::WarnIfFailed(store(folder, path, fresh), "everybody has to log in again after the next start");
  return fresh;
}

}  // namespace host
