#include "changes/traffic/traffic_journal.h"

#include <cstring>
#include <filesystem>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/files.h"

namespace changes {
namespace {

constexpr std::int64_t roomSize = 1 << 20;  // for the traffic of some 10,000 clients

// Returns the paths of files that have their blocks already. Each start of the panel may need another one
// while nothing can be charged.
std::vector<std::string> roomsOf(const std::string& folder) {
  std::vector<std::string> rooms;
  for (int i = 1; i <= 8; ++i) rooms.push_back(fmt::format("{}.room-{}", folder, i));
  return rooms;
}

// Returns once the names of the folder's files would survive a power cut.
bool keepNames(const std::string& folder) {
  const Descriptor opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return opened && ::fsync(opened.Get()) == 0;
}

Descriptor openRoom(const std::string& path, int flags = 0) {
  return Descriptor(::open(path.c_str(), O_WRONLY | O_CLOEXEC | flags, 0600));
}

std::int64_t sizeOf(const Descriptor& file) {
  struct stat status {};
  return ::fstat(file.Get(), &status) == 0 ? status.st_size : 0;
}

}  // namespace

Result<void> TrafficJournal::write(const std::string& id, const std::string& text) const {
  TRY(MakeFolder(folder_));
  const Result<void> written = WriteFile(pathOf(id), text, 0600);
  return written || !writeToRoom(pathOf(id), text) ? written : Result<void>();
}

// The batch's earlier file becomes the room for the next.
bool TrafficJournal::writeToRoom(const std::string& path, const std::string& text) const {
  for (const std::string& room : roomsOf(folder_)) {
    const Descriptor file = openRoom(room);
    const std::int64_t size = file ? sizeOf(file) : 0;
    if (size < std::ssize(text)) continue;
    const std::string padded =
        text + std::string(size - text.size(), ' ');  // a shorter file loses its blocks
    if (::pwrite(file.Get(), padded.data(), padded.size(), 0) != size || ::fsync(file.Get()) != 0) continue;
    if (::renameat2(AT_FDCWD, room.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) != 0 &&
        ::rename(room.c_str(), path.c_str()) != 0)
      continue;
    return keepNames(folder_);
  }
  return false;
}

void TrafficJournal::TakeOver(const std::string& name) const {
  const TrafficJournal other(std::filesystem::path(folder_).replace_filename(name));
  std::error_code error;
  const std::vector<std::string> ids = other.List().value_or(std::vector<std::string>());
  if (!ids.empty() && !MakeFolder(folder_)) return;
  for (const std::string& id : ids) std::filesystem::rename(other.pathOf(id), pathOf(id), error);
  // No batch may get lost with the power, or come back when its receipt has gone.
  if (!ids.empty() && keepNames(folder_)) keepNames(other.folder_);
  std::filesystem::remove(other.folder_, error);  // fails while something is left in it
  for (const std::string& room : roomsOf(other.folder_)) std::filesystem::remove(room, error);
}

void TrafficJournal::KeepRoom() const {
  if (!MakeFolder(folder_)) return;
  for (const std::string& room : roomsOf(folder_))
    if (const Descriptor file = openRoom(room, O_CREAT); file && sizeOf(file) < roomSize)
      std::ignore = ::fallocate(file.Get(), 0, 0, roomSize);
}

Result<std::string> TrafficJournal::read(const std::string& id) const { return ReadFile(pathOf(id)); }

Result<std::vector<std::string>> TrafficJournal::List() const {
  std::error_code error;
  std::vector<std::string> ids;
  for (const auto& entry : std::filesystem::directory_iterator(folder_, error))
    if (entry.path().extension() == ".json") ids.push_back(entry.path().stem());
  if (error && error != std::errc::no_such_file_or_directory)
    return Fail("list {}: {}", folder_, error.message());
  return ids;
}

Result<void> TrafficJournal::Remove(const std::string& id) const {
  std::error_code error;
  std::filesystem::remove(pathOf(id), error);
  if (error) return Fail("remove {}: {}", pathOf(id), error.message());
  if (!keepNames(folder_)) return Fail("remove {}: {}", pathOf(id), std::strerror(errno));
  return {};
}

Result<void> TrafficJournal::Clear() const {
  std::error_code error;
  std::filesystem::remove_all(folder_, error);
  return error ? Fail("remove {}: {}", folder_, error.message()) : Result<void>();
}

}  // namespace changes
