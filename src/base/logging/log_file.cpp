/*
 * Appends lines to one file and keeps count of its size. When the next line wouldn't fit, the file
 * is renamed with a timestamp and a new one is opened under the old name. A background thread then
 * compresses and removes backups, so writing goes on meanwhile. That thread works on copies of the
 * folder, name and limits and never touches the LogFile, whose destructor waits for it.
 */
#include "base/logging/log_file.h"

#include <cerrno>
#include <cstring>
#include <filesystem>

#include <fcntl.h>
#include <fmt/chrono.h>
#include <sys/stat.h>

#include "base/encoding/compression.h"
#include "base/files/files.h"

namespace fs = std::filesystem;

namespace {

void compress(const fs::path& backup) {
  const auto bytes = ReadFile(backup);
  // The original goes only once the compressed copy is written. If that fails, it stays and the
  // next tidying tries again.
  if (bytes && WriteFile(backup.string() + ".gz", GzipCompress(*bytes), 0640)) fs::remove(backup);
}

// NAME-2026-01-31T14-05-09.000000.log, with ".gz" once it is compressed
std::vector<fs::path> backupsIn(const std::string& folder, const std::string& name, std::string_view ending) {
  std::vector<fs::path> backups;
  for (const auto& entry : fs::directory_iterator(folder)) {
    const std::string file = entry.path().filename();
    // The "-2" is the start of the year. It keeps out the backups of a log whose name merely
    // begins alike, such as NAME-access.
    if (file.starts_with(name + "-2") && file.ends_with(ending)) backups.push_back(entry.path());
  }
  // The timestamps have a fixed width, so the order of the names is the order in time.
  std::ranges::sort(backups, std::greater());  // the newest first
  return backups;
}

// Compresses uncompressed backups, including an earlier run's, and removes those beyond the limits.
void tidy(const std::string& folder, const std::string& name, const LogFile::Limits& limits) try {
  for (const fs::path& backup : backupsIn(folder, name, ".log")) compress(backup);
  // Listed anew, so that what was just compressed counts towards the limits. With 5 backups
  // allowed, indexes 0 to 4 stay unless they are too old.
  const auto backups = backupsIn(folder, name, ".log.gz");
  const auto oldest = fs::file_time_type::clock::now() - limits.Age;
  for (std::size_t i = 0; i < backups.size(); ++i)
    if (i >= limits.Backups || fs::last_write_time(backups[i]) < oldest) fs::remove(backups[i]);
} catch (const fs::filesystem_error&) {  // the next rotation tries again
}

}  // namespace

LogFile::LogFile(std::string folder, std::string name, const Limits& limits)
    : folder_(std::move(folder)), name_(std::move(name)), limits_(limits) {}

Result<std::unique_ptr<LogFile>> LogFile::Open(const std::string& folder, const std::string& name,
                                               const Limits& limits) {
  TRY(MakeFolder(folder));
  std::unique_ptr<LogFile> file(new LogFile(folder, name, limits));
  TRY(file->open());
  file->tidying_ = std::jthread(tidy, folder, name, limits);
  return file;
}

std::string LogFile::path() const { return fs::path(folder_) / (name_ + ".log"); }

Result<void> LogFile::open() {
  // A FIFO may stand there, whose reader must not hold up the process.
  file_ = Descriptor(::open(path().c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NONBLOCK, 0640));
  if (!file_) return Fail("open {}: {}", path(), std::strerror(errno));
  struct stat status {};
  ::fstat(file_.Get(), &status);
  // Lines of an earlier run count towards the limit as well.
  size_ = static_cast<std::size_t>(status.st_size);
  return {};
}

void LogFile::Write(std::string_view line) {
  // A line longer than the limit still goes whole into an empty file; without the second
  // condition, an empty file would be moved aside for it.
  if (size_ + line.size() > limits_.Size && size_ > 0) rotate();
  while (file_ && !line.empty()) {
    const ssize_t written = ::write(file_.Get(), line.data(), line.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return;  // the disk is full; there is nowhere to report it
    size_ += static_cast<std::size_t>(written);
    line.remove_prefix(static_cast<std::size_t>(written));
  }
}

void LogFile::rotate() {
  using namespace std::chrono;
  file_.Close();
  const auto now = time_point_cast<microseconds>(system_clock::now());
  // The microseconds keep two rotations in the same second from getting one name, where the rename
  // would replace the earlier backup. UTC keeps the names in order when local time is set back in
  // autumn.
  const auto backup = fmt::format("{}-{:%Y-%m-%dT%H-%M-%S}.{:06}.log", name_, fmt::gmtime(now),
                                  now.time_since_epoch().count() % 1'000'000);
  std::error_code error;
  fs::rename(path(), fs::path(folder_) / backup, error);
  if (!open()) return;
  if (error) {
    size_ = 0;  // retry after another full file's worth of lines
    return;
  }
  // Two tidying threads at once could compress and remove the same backup, so this waits for the
  // previous one.
  tidying_.join();
  tidying_ = std::jthread(tidy, folder_, name_, limits_);
}
