// An append-only log file with rotation: a full file is renamed and compressed, and a new one begins.
//
// Not thread-safe.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <thread>

#include "base/files/descriptor.h"
#include "base/result.h"

class LogFile {
 public:
  struct Limits {
    std::size_t Size = 10 << 20;  // bytes
    std::size_t Backups = 5;
    std::chrono::hours Age{7 * 24};  // older backups are removed
  };

  // Opens FOLDER/NAME.log for appending. Creates the folder and the file if they are missing.
  static Result<std::unique_ptr<LogFile>> Open(const std::string& folder, const std::string& name,
                                               const Limits& limits);
  static Result<std::unique_ptr<LogFile>> Open(const std::string& folder, const std::string& name) {
    return Open(folder, name, Limits());
  }

  void Write(std::string_view line);

 private:
  LogFile(std::string folder, std::string name, const Limits& limits);

  std::string path() const;
  Result<void> open();
  void rotate();

  const std::string folder_;
  const std::string name_;
  const Limits limits_;
  Descriptor file_;
  std::size_t size_ = 0;
  std::jthread tidying_;
};
