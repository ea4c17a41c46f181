#include "core/program/log_copy.h"

#include <cstring>

#include <fcntl.h>
#include <sys/stat.h>

#include "base/logging/logger.h"
#include "base/threads/tasks.h"

namespace core {
namespace {

constexpr std::size_t mostWaiting = 16 << 20;

}  // namespace

LogCopy::LogCopy(Write write) : write_(std::move(write)), thread_([this] { run(); }) {}

LogCopy::~LogCopy() {
  const LockGuard lock(mutex_);
  isEnding_ = true;
  changed_.notify_one();
}

void LogCopy::Add(std::string_view lines) {
  const LockGuard lock(mutex_);
  if (waiting_.size() + lines.size() > mostWaiting) return;
  waiting_ += lines;
  changed_.notify_one();
}

void LogCopy::run() {
  UniqueLock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this]() REQUIRES(mutex_) { return isEnding_ || !waiting_.empty(); });
    if (waiting_.empty()) return;
    const std::string lines = std::exchange(waiting_, {});
    lock.unlock();
    RunGuarded("a log of the core", [&] { write_(lines); });
    lock.lock();
  }
}

void SharedLogFile::Append(std::string_view lines) {
  if (!isInPlace()) {
    // A pipe that nobody reads must not hold up the panel's end.
    constexpr int flags = O_APPEND | O_WRONLY | O_CREAT | O_CLOEXEC | O_NONBLOCK;
    file_ = Descriptor(::open(path_.c_str(), flags, 0600));
    if (!file_) return fail(errno);
  }
  while (!lines.empty()) {
    const ssize_t written = ::write(file_.Get(), lines.data(), lines.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return fail(errno);
    lines.remove_prefix(static_cast<std::size_t>(written));
  }
  hasFailed_ = false;
}

bool SharedLogFile::isInPlace() const {
  struct stat open {};
  struct stat named {};
  return file_ && ::fstat(file_.Get(), &open) == 0 && ::stat(path_.c_str(), &named) == 0 &&
         open.st_ino == named.st_ino && open.st_dev == named.st_dev;
}

void SharedLogFile::fail(int error) {
  if (!std::exchange(hasFailed_, true))
    logger::Warning("Xray's log {} can't be written: {}", path_, std::strerror(error));
}

}  // namespace core
