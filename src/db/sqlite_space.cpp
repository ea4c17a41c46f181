#include <array>
#include <string>

#include <fmt/format.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include "db/sqlite_handle.h"

namespace db {
namespace {

std::string pathOf(int file) {
  std::array<char, 4096> path;
  const ssize_t size = ::readlink(fmt::format("/proc/self/fd/{}", file).c_str(), path.data(), path.size());
  return {path.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 0))};
}

// Returns whether this much of the beginning is blank now. Takes no new space.
bool blank(int file, off_t size) {
  constexpr std::array<char, 32 << 10> zeros{};
  for (off_t at = 0; at < size;) {
    const ssize_t written = ::pwrite(
        file, zeros.data(), std::min<std::size_t>(zeros.size(), static_cast<std::size_t>(size - at)), at);
    if (written <= 0) return false;
    at += written;
  }
  return true;
}

// SQLite calls this in place of ftruncate. To SQLite a log whose header is blank is as empty as one without
// any bytes, and so is an index of zeros.
int cut(int file, off_t size) {
  constexpr off_t logHeader = 32;
  constexpr off_t emptyIndex = 3;  // SQLite leaves that much
  struct stat now {};
  if (size <= emptyIndex && ::fstat(file, &now) == 0 && now.st_size > size) {
    const std::string path = pathOf(file);
    if (path.ends_with("-wal") && size == 0 && blank(file, std::min(now.st_size, logHeader))) return 0;
    if (path.ends_with("-shm") && blank(file, now.st_size)) return 0;
  }
  return ::ftruncate(file, size);
}

}  // namespace

void KeepSpaceOfLogs() {
  sqlite3_vfs* files = sqlite3_vfs_find(nullptr);
  if (files && files->iVersion >= 3 && files->xSetSystemCall)
    files->xSetSystemCall(files, "ftruncate", reinterpret_cast<sqlite3_syscall_ptr>(cut));
}

}  // namespace db
