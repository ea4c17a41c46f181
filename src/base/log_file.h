// A file that lines are added to. When it is full it moves aside, is compressed, and a new one begins.
//
// One thread at a time may write.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <thread>

#include "base/descriptor.h"
#include "base/result.h"

class LogFile {
 public:
  struct Limits {
    std::size_t Size = 10 << 20;
    std::size_t Backups = 5;
    std::chrono::hours Age{7 * 24};  // of a backup
  };

  // FOLDER/NAME.log, added to when it exists. Makes the folder.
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
