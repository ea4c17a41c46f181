#include "servers/mtproto/proxy/replays.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cerrno>
#include <cstdint>
#include <cstring>

#include <fcntl.h>

#include "base/files/files.h"
#include "base/logging/logger.h"

namespace servers::mtproto {
namespace {

// One half of a mark chooses its shelf, and the other stands there, in the place of the oldest.
using Shelf = std::array<std::uint64_t, 8>;

constexpr std::uint64_t shelves = 1 << 18;
constexpr off_t fileSize = shelves * sizeof(Shelf);

}  // namespace

Result<Replays> Replays::Open(const std::string& file) {
  if (file.empty()) return Replays(TRY(FileInMemory()));
  Descriptor opened(::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  const int problem = opened ? ::posix_fallocate(opened.Get(), 0, fileSize) : errno;
  if (problem != 0) return Fail("{}: {}", file, std::strerror(problem));
  return Replays(std::move(opened));
}

bool Replays::Use(std::string_view mark) const {
  std::array<std::uint64_t, 2> halves;
  assert(mark.size() == sizeof halves);
  std::memcpy(halves.data(), mark.data(), sizeof halves);
  const auto place = static_cast<off_t>(halves[1] % shelves * sizeof(Shelf));
  Shelf shelf{};
  if (::pread(file_.Get(), shelf.data(), sizeof shelf, place) < 0)
    logger::Warning("the used hellos can't be read: {}", std::strerror(errno));
  if (std::ranges::find(shelf, halves[0]) != shelf.end()) return false;
  std::ranges::rotate(shelf, shelf.end() - 1);
  shelf.front() = halves[0];
  if (::pwrite(file_.Get(), shelf.data(), sizeof shelf, place) < 0)
    logger::Warning("a used hello can't be kept: {}", std::strerror(errno));
  return true;
}

}  // namespace servers::mtproto
