// What the operator sets from outside: environment variables, the .env file, and the folders they name.
//
// The variables are copied once, before the first thread starts. Set changes only the copy, so a child
// process must be given such variables explicitly. Thread-safe.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/mutex.h"
#include "base/result.h"

class Environment {
 public:
  Environment() = default;
  explicit Environment(std::map<std::string, std::string> variables) : variables_(std::move(variables)) {}

  static Environment OfProcess();

  // Loads lines of the form NAME=VALUE. Variables that are already set keep their value. A missing file is
  // not an error; a malformed line is skipped with a warning.
  Result<void> LoadFile(const std::string& path);

  // Copies the variables into the process's environment, for libraries and child processes. Call it only
  // while the process has a single thread.
  void Export() const;

  // Returns "" if the variable is unset.
  std::string Get(const std::string& name) const;

  std::optional<std::string> Find(const std::string& name) const;

  // Returns nullopt if the variable is unset or blank. Logs a warning and returns nullopt if it is not an
  // integer from `least` to `most`.
  std::optional<std::int64_t> FindNumber(const std::string& name, std::int64_t least,
                                         std::int64_t most) const;

  void Set(const std::string& name, std::string value);
  std::map<std::string, std::string> All() const;

  // The operator's switch for enforcing the clients' IP limits through fail2ban.
  bool IsFail2BanEnabled() const { return Find("TOLVI_ENABLE_FAIL2BAN").value_or("true") == "true"; }

  bool IsPostgres() const;
  std::string GetDBDSN() const;

  // Defaults to the folder of the executable.
  std::string GetDBFolderPath() const;

  // The path of the SQLite file.
  std::string GetDBPath() const;

  std::string GetBinFolderPath() const;
  std::string GetLogFolder() const;

 private:
  mutable Mutex mutex_;
  std::map<std::string, std::string> variables_ GUARDED_BY(mutex_);
};
