// What the operator sets from outside: environment variables, the .env file, and the folders they name.
//
// The variables are copied once, before the first thread starts. Later writes stay in the copy, so a child
// process must be handed those that it needs. Any thread may use it.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/result.h"

class Environment {
 public:
  Environment() = default;
  explicit Environment(std::map<std::string, std::string> variables) : variables_(std::move(variables)) {}

  static Environment OfProcess();

  // Lines NAME=VALUE. Variables that are set already win; a missing file is no fault, a bad line a warning.
  Result<void> LoadFile(const std::string& path);

  // Hands the variables to libraries and child processes. Only while the process has a single thread.
  void Export() const;

  std::string Get(const std::string& name) const;  // "" when unset
  std::optional<std::string> Find(const std::string& name) const;
  // Absent when unset, and with a warning when it is no number within the bounds.
  std::optional<std::int64_t> FindNumber(const std::string& name, std::int64_t least,
                                         std::int64_t most) const;
  void Set(const std::string& name, std::string value);
  std::map<std::string, std::string> All() const;

  bool IsPostgres() const;
  std::string GetDBDSN() const;
  std::string GetDBFolderPath() const;  // the folder of the executable unless set
  std::string GetDBPath() const;  // the SQLite file in it
  std::string GetBinFolderPath() const;
  std::string GetLogFolder() const;

 private:
  mutable std::mutex mutex_;
  std::map<std::string, std::string> variables_;
};

std::string GetPanelVersion();  // "3.9.1", or "dev+" and the commit of a development build
