/*
 * Keeps a copy of the environment in a map under a mutex and answers questions about it. OfProcess
 * fills the map and LoadFile then adds only names that are absent, so the process's variables win
 * over the file's. Set overrides both, and Export writes the result back to the process. The
 * folder getters go through Get, so an empty value gives the default just as an unset one does.
 */
#include "base/process/environment.h"

#include <cstdlib>
#include <ctime>
#include <filesystem>

#include <errno.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/maps.h"
#include "base/text/text.h"

namespace {

std::string baseFolder() {
  std::error_code error;
  // The link names the running executable, whatever the working directory is.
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

std::string unquoted(std::string value) {
  // The size check keeps a lone quote, which is both front and back, from being taken for a pair.
  const bool quoted =
      value.size() >= 2 && (value.front() == '"' || value.front() == '\'') && value.back() == value.front();
  return quoted ? value.substr(1, value.size() - 2) : value;
}

// Returns nullopt for a malformed line.
std::optional<std::pair<std::string, std::string>> parseLine(std::string_view line) {
  constexpr std::string_view prefix = "export ";
  if (line.starts_with(prefix)) line.remove_prefix(prefix.size());
  // The first sign splits the line, so the value may contain more of them: A=b=c gives A and b=c.
  const std::size_t sign = line.find('=');
  if (sign == line.npos) return {};
  std::string name = Trim(line.substr(0, sign));
  if (!isName(name)) return {};
  // Trimmed before the quotes are removed, so that blanks inside them stay.
  return std::pair(std::move(name), unquoted(Trim(line.substr(sign + 1))));
}

}  // namespace

Environment Environment::OfProcess() {
  std::map<std::string, std::string> variables;
  for (char** variable = environ; *variable; ++variable) {
    const std::string_view text = *variable;
    const std::size_t sign = text.find('=');
    // If a name occurs twice, emplace keeps the first value.
    if (sign != text.npos) variables.emplace(text.substr(0, sign), text.substr(sign + 1));
  }
  return Environment(std::move(variables));
}

Result<void> Environment::LoadFile(const std::string& path) {
  constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
  auto text = ReadFile(path);
  if (!text && text.error().Is(FileMissing)) return {};
  if (!text) return tl::unexpected(text.error());
  // Otherwise the mark would stick to the first line, and isName would refuse a name there.
  if (text->starts_with(byteOrderMark)) text->erase(0, byteOrderMark.size());

  std::map<std::string, std::string> read;  // the last assignment wins, as in a shell
  for (int number = 0; const std::string& written : Split(*text, '\n')) {
    // Blank lines and comments count too, so that the warning gives the line's number in the file.
    ++number;
    const std::string line = Trim(written);
    if (line.empty() || line.starts_with('#')) continue;
    if (const auto variable = parseLine(line)) read[variable->first] = variable->second;
    else logger::Warning("{}: line {} is not NAME=VALUE", path, number);  // its text may be a secret
  }
  const LockGuard lock(mutex_);
  // merge leaves names alone that are present, even with an empty value. The lock is taken only
  // here, so reading the file and logging hold up no other thread.
  variables_.merge(read);
  return {};
}

void Environment::Export() const {
  // All returns a copy, so setenv runs without the lock. The 1 replaces existing values, and tzset
  // then applies a TZ among them.
  for (const auto& [name, value] : All()) ::setenv(name.c_str(), value.c_str(), 1);
  ::tzset();
}

std::string Environment::Get(const std::string& name) const { return Find(name).value_or(""); }

std::optional<std::string> Environment::Find(const std::string& name) const {
  const LockGuard lock(mutex_);
  return ValueIn(variables_, name);
}

// With a range of 1 to 100, " 7 " gives 7, while "101" gives a warning and nullopt.
std::optional<std::int64_t> Environment::FindNumber(const std::string& name, std::int64_t least,
                                                    std::int64_t most) const {
  const std::string text = Trim(Get(name));
  if (text.empty()) return {};
  const auto number = ParseInteger(text);
  if (number && *number >= least && *number <= most) return number;
  logger::Warning("{} must be a number from {} to {}, using the default", name, least, most);
  return {};
}

void Environment::Set(const std::string& name, std::string value) {
  const LockGuard lock(mutex_);
  variables_.insert_or_assign(name, std::move(value));
}

std::map<std::string, std::string> Environment::All() const {
  const LockGuard lock(mutex_);
  return variables_;
}

bool Environment::IsPostgres() const {
  const std::string type = LowerAscii(Trim(Get("TOLVI_DB_TYPE")));
  return type == "pg" || type == "postgres" || type == "postgresql";
}

std::string Environment::GetDBDSN() const { return Trim(Get("TOLVI_DB_DSN")); }

std::string Environment::GetDBFolderPath() const {
  const std::string folder = Get("TOLVI_DB_FOLDER");
  return folder.empty() ? baseFolder() : folder;
}

std::string Environment::GetDBPath() const {
  return (std::filesystem::path(GetDBFolderPath()) / "tolvi.db").string();
}

std::string Environment::GetBinFolderPath() const {
  const std::string folder = Get("TOLVI_BIN_FOLDER");
  // Relative to the working directory, unlike the default database folder, which follows the
  // executable.
  return folder.empty() ? "bin" : folder;
}

std::string Environment::GetLogFolder() const {
  const std::string folder = Get("TOLVI_LOG_FOLDER");
  return folder.empty() ? standardLogFolder() : folder;
}
