/*
 * Keeps disk space aside in a file that really takes its blocks. MakeRoom shortens the file when
 * the disk is nearly full, and Restore fills it up again once there is ample room. Both set
 * lacksRoom_ under the mutex, and LacksRoom reports it.
 */
#include "base/disk_reserve.h"

#include <filesystem>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/logger.h"

namespace {

constexpr int parts = 4;

// Returns what this process may still use, and a huge number if that is unknown.
std::int64_t freeSpace(const std::string& path) {
  struct statvfs disk;
  const std::string folder = std::filesystem::path(path).parent_path().string();
  // A path without a folder has an empty parent, which means the current one.
  if (statvfs(folder.empty() ? "." : folder.c_str(), &disk) != 0)
    return std::numeric_limits<std::int64_t>::max();
  // Root may also use the blocks that the file system reserves.
  const auto blocks = geteuid() == 0 ? disk.f_bfree : disk.f_bavail;
  return static_cast<std::int64_t>(blocks * disk.f_frsize);
}

std::int64_t allocated(const std::string& path) {
  struct stat file;
  return stat(path.c_str(), &file) == 0 ? file.st_size : 0;
}

}  // namespace

DiskReserve::DiskReserve(std::string path, std::int64_t size) : path_(std::move(path)), size_(size) {}

void DiskReserve::MakeRoom() {
  const std::lock_guard lock(mutex_);
  const std::int64_t part = size_ / parts;
  // Full means that less than a part is free: 16 MiB for a reserve of 64 MiB.
  if (freeSpace(path_) >= part) return;
  lacksRoom_ = true;
  const std::int64_t left = allocated(path_);
  // Repeated calls leave 48, 32, 16 and then 0 of 64 MiB.
  if (left > 0 && truncate(path_.c_str(), std::max<std::int64_t>(left - part, 0)) == 0)
    logger::Error("The disk is full: the panel now uses space that it had kept aside");
}

void DiskReserve::Restore() {
  const std::lock_guard lock(mutex_);
  const std::int64_t missing = size_ - allocated(path_);
  // Remembered before the next line overwrites it, so the good news is logged only after a lack.
  const bool hadRoom = !lacksRoom_;
  // Wants the whole size free beyond what is missing. With 48 of 64 MiB left, that is 16 + 64 = 80
  // MiB. The margin keeps the reserve from being refilled and given up in turns.
  lacksRoom_ = missing > 0 && freeSpace(path_) < missing + size_;
  if (missing <= 0 || lacksRoom_) return;
  if (const auto restored = restore(); !restored)
    logger::Warning("Unable to keep space aside for a full disk: {}", restored.error().Text);
  else if (!hadRoom) logger::Info("The disk has room again");
}

bool DiskReserve::LacksRoom() const {
  const std::lock_guard lock(mutex_);
  return lacksRoom_;
}

Result<void> DiskReserve::restore() {
  // Doesn't truncate, so what is left of the reserve stays in place while the rest is added.
  const Descriptor file(open(path_.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  if (file.Get() < 0) return Fail("open {}: {}", path_, std::strerror(errno));
  // Unlike a longer file alone, this takes the blocks.
  if (const int error = posix_fallocate(file.Get(), 0, size_))
    return Fail("{}: {}", path_, std::strerror(error));
  return {};
}
