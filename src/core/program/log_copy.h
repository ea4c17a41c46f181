// Writes a log on a thread of its own, so that a slow disk holds nobody up.
#pragma once

#include <condition_variable>
#include <functional>
#include <string>
#include <thread>

#include "base/files/descriptor.h"
#include "base/mutex.h"

namespace core {

class LogCopy {
 public:
  using Write = std::function<void(std::string_view lines)>;

  // `write` gets whole lines with their line breaks, on the other thread.
  explicit LogCopy(Write write);

  // Waits until everything is written.
  ~LogCopy();

  // Takes whole lines. Drops them while 16 MiB are waiting.
  void Add(std::string_view lines);

 private:
  void run();

  const Write write_;
  Mutex mutex_;
  std::condition_variable changed_;
  std::string waiting_ GUARDED_BY(mutex_);
  bool isEnding_ GUARDED_BY(mutex_) = false;
  std::jthread thread_;
};

// The file of a log that others may empty, move or delete at any time. Not thread-safe.
class SharedLogFile {
 public:
  explicit SharedLogFile(std::string path) : path_(std::move(path)) {}

  // Appends to the file that has the path now, and creates it if there is none. A failure is logged once.
  void Append(std::string_view lines);

 private:
  bool isInPlace() const;
  void fail(int error);

  const std::string path_;
  Descriptor file_;
  bool hasFailed_ = false;
};

}  // namespace core
