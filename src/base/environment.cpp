/*
 * Holds a copy of the environment variables behind a mutex and derives the database, binary and
 * log settings from it. OfProcess takes the copy, and LoadFile then adds what is absent. Lookups
 * return copies, so no caller keeps a reference into the map after the lock is released. The
 * folder getters treat an empty value like an absent one.
 */
#include "base/environment.h"

#include <filesystem>
#include <fstream>

#include <errno.h>
#include <unistd.h>

#include "base/logger.h"
#include "base/text.h"

namespace {

// On Linux this link leads to the running executable, wherever it was started from. If it can't be
// read, the current folder serves instead.
std::string baseFolder() {
  std::error_code error;
  const auto executable = std::filesystem::read_symlink("/proc/self/exe", error);
  return error ? "." : executable.parent_path().string();
}

// Test programs leave no logs beside the sources.
std::string standardLogFolder() {
  if (!std::string_view(program_invocation_short_name).ends_with("_tests")) return "log";
  return std::filesystem::temp_directory_path() / "korvo-test-log";
}

bool isName(std::string_view name) {
  const auto fits = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '.';
  };
  return !name.empty() && std::ranges::all_of(name, fits);
}

// Takes off one pair of equal quotes. The size check keeps a lone quote from being its own
// partner, and a value such as "a' with unequal quotes stays whole.
std::string unquoted(std::string value) {
  const bool quoted =
      value.size() >= 2 && (value.front() == '"' || value.front() == '\'') && value.back() == value.front();
  return quoted ? value.substr(1, value.size() - 2) : value;
}

// Nothing for a line that sets no variable.
std::optional<std::pair<std::string, std::string>> parseLine(std::string_view line) {
  constexpr std::string_view prefix = "export ";
  if (line.starts_with(prefix)) line.remove_prefix(prefix.size());
  // The first '=' separates, so a value may contain more of them: `export A = "x=1"` sets A to
  // x=1.
  const std::size_t sign = line.find('=');
  if (sign == line.npos) return {};
  std::string name = Trim(line.substr(0, sign));
  if (!isName(name)) return {};
  // Trimmed before the quotes go, so blanks inside the quotes survive. A # after the value is part
  // of it.
  return std::pair(std::move(name), unquoted(Trim(line.substr(sign + 1))));
}

}  // namespace

Environment Environment::OfProcess() {
  std::map<std::string, std::string> variables;
  // The array ends with a null pointer. If a name occurs twice, emplace keeps the first.
  for (char** variable = environ; *variable; ++variable) {
    const std::string_view text = *variable;
    const std::size_t sign = text.find('=');
    if (sign != text.npos) variables.emplace(text.substr(0, sign), text.substr(sign + 1));
  }
  return Environment(std::move(variables));
}

void Environment::LoadFile(const std::string& path) {
  std::ifstream file(path);
  std::string line;
  // If the file can't be opened, the first getline fails and nothing is changed.
  for (int number = 1; std::getline(file, line); ++number) {
    line = Trim(line);
    if (line.empty() || line.starts_with('#')) continue;
    auto variable = parseLine(line);
    if (!variable) {  // the line may hold a secret
      logger::Warning("{}: line {} is not NAME=VALUE", path, number);
      continue;
    }
    // Locked for each variable, not while reading or logging. insert keeps an entry that exists,
    // so of two lines with the same name the first counts.
    const std::lock_guard lock(mutex_);
    variables_.insert(std::move(*variable));
  }
}

// Can't tell an unset variable from an empty one; Find can. It takes the lock through Find, and
// std::mutex is not recursive, so it must not be called with the lock held.
std::string Environment::Get(const std::string& name) const { return Find(name).value_or(""); }

std::optional<std::string> Environment::Find(const std::string& name) const {
  const std::lock_guard lock(mutex_);
  const auto found = variables_.find(name);
  if (found == variables_.end()) return {};
  return found->second;
}

void Environment::Set(const std::string& name, std::string value) {
  const std::lock_guard lock(mutex_);
  // Unlike LoadFile, this replaces a value that is there.
  variables_.insert_or_assign(name, std::move(value));
}

std::map<std::string, std::string> Environment::All() const {
  const std::lock_guard lock(mutex_);
  return variables_;
}

bool Environment::IsPostgres() const {
  const std::string type = LowerAscii(Trim(Get("TOLVI_DB_TYPE")));
  return type == "pg" || type == "postgres" || type == "postgresql";
}

std::string Environment::GetDBDSN() const { return Trim(Get("TOLVI_DB_DSN")); }

// An absolute default, unlike "bin" and "log" below, which depend on the current folder.
std::string Environment::GetDBFolderPath() const {
  const std::string folder = Get("TOLVI_DB_FOLDER");
  return folder.empty() ? baseFolder() : folder;
}

std::string Environment::GetDBPath() const {
  return (std::filesystem::path(GetDBFolderPath()) / "tolvi.db").string();
}

std::string Environment::GetBinFolderPath() const {
  const std::string folder = Get("TOLVI_BIN_FOLDER");
  return folder.empty() ? "bin" : folder;
}

std::string Environment::GetLogFolder() const {
  const std::string folder = Get("TOLVI_LOG_FOLDER");
  return folder.empty() ? standardLogFolder() : folder;
}

std::string GetPanelVersion() {
  // An empty commit selects the release version. Otherwise at most 8 characters of it are shown,
  // as in "dev+1a2b3c4d".
  constexpr std::string_view commit = BUILD_COMMIT;
  return commit.empty() ? RELEASE_VERSION : fmt::format("dev+{}", commit.substr(0, 8));
}
