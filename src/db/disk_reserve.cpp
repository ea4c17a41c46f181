#include "db/disk_reserve.h"

#include <cstring>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include "base/files/descriptor.h"
#include "base/logging/logger.h"

namespace db {
namespace {

constexpr std::int64_t megabyte = 1 << 20;
constexpr std::int64_t stock = 16 * megabyte;  // of free pages
constexpr std::int64_t logSize = 48 * megabyte;
constexpr std::int64_t nearlyFull = 32 * megabyte;  // a part of what ext4 calls free is for nobody
constexpr std::int64_t fewFiles = 100;

struct Room {
  std::int64_t Bytes;
  std::int64_t Files;
};

// Returns what this process may still use, and huge numbers where that is unknown.
Room roomIn(const std::string& folder) {
  constexpr std::int64_t unlimited = std::numeric_limits<std::int64_t>::max();
  struct statvfs disk;
  if (statvfs(folder.c_str(), &disk) != 0) return {unlimited, unlimited};
  const bool isRoot = geteuid() == 0;
  const auto files = static_cast<std::int64_t>(isRoot ? disk.f_ffree : disk.f_favail);
  return {.Bytes = static_cast<std::int64_t>((isRoot ? disk.f_bfree : disk.f_bavail) * disk.f_frsize),
          .Files = disk.f_files ? files : unlimited};  // some filesystems make inodes as they need them
}

// Unlike a longer file alone, this takes the blocks. SQLite may be writing to the file meanwhile.
Result<void> extend(const std::string& path, std::int64_t size) {
  const Descriptor file(open(path.c_str(), O_WRONLY | O_CLOEXEC));
  if (file && fallocate(file.Get(), 0, 0, size) == 0) return {};
  return Fail("extend {}: {}", path, std::strerror(errno));
}

std::int64_t sizeOf(const std::string& path) {
  struct stat file;
  return stat(path.c_str(), &file) == 0 ? file.st_size : 0;
}

Result<std::int64_t> number(Database& database, const char* pragma) {
  return TRY(database.Query<std::int64_t>(fmt::format("PRAGMA {}", pragma))).at(0);
}

// SQLite keeps the pages of a dropped table for the next rows. In one transaction they would never get
// blocks.
Result<void> addFreePages(Database& database, std::int64_t size) {
  TRY(database.Execute("CREATE TABLE IF NOT EXISTS disk_reserve(bytes BLOB)"));
  const auto filled = database.Execute("INSERT INTO disk_reserve VALUES(zeroblob(?))", size);
  TRY(database.Execute("DROP TABLE disk_reserve"));
  return filled;
}

}  // namespace

void DiskReserve::Restore() {
  if (database_.IsPostgres()) return;
  const LockGuard lock(mutex_);
  logger::WarnIfFailed(restore(), "Unable to keep space aside for a full disk");
}

Result<void> DiskReserve::restore() {
  const std::string mode = TRY(database_.Query<std::string>("PRAGMA journal_mode")).at(0);
  const std::string log = database_.Path() + (mode == "wal" ? "-wal" : "-journal");
  const std::int64_t pages = TRY(number(database_, "freelist_count")) * TRY(number(database_, "page_size"));
  const std::int64_t missingPages = pages < stock / 2 ? stock - pages : 0;
  const std::int64_t missing = missingPages + std::max<std::int64_t>(logSize - sizeOf(log), 0);
  isWhole_ = missing == 0 || roomIn(folder_).Bytes >= missing + stock + logSize;
  if (missing == 0 || !isWhole_) return {};
  TRY(extend(log, logSize));
  return missingPages ? addFreePages(database_, missingPages) : Result<void>();
}

DiskReserve::Lack DiskReserve::Lacks() const {
  const LockGuard lock(mutex_);
  const Room room = roomIn(folder_);
  if (room.Files < fewFiles) return Lack::Files;
  return !isWhole_ || room.Bytes < nearlyFull ? Lack::Space : Lack::Nothing;
}

}  // namespace db
