#include "net/netstack/tcp/receive_buffer.h"

#include <algorithm>
#include <cassert>

namespace net::netstack {
namespace {

constexpr std::size_t pageSize = 16 << 10;
constexpr std::size_t islandOverhead = 64;  // bytes

// More gaps than this arise only from a peer that sends tiny segments on purpose.
constexpr std::size_t gapsPerPage = 8;

}  // namespace

std::size_t ReceiveBuffer::Memory() const {
  return pages_.size() * pageSize + islands_.size() * islandOverhead;
}

void ReceiveBuffer::Put(std::uint64_t offset, std::string_view bytes) {
  assert(offset >= received_);
  if (bytes.empty()) return;
  Range range{offset, offset + bytes.size()};
  auto island = islands_.upper_bound(offset);
  if (island != islands_.begin() && std::prev(island)->second >= offset) --island;
  const auto touches = [&] { return island != islands_.end() && island->first <= range.End; };
  if (offset > received_ && !touches() && islands_.size() >= gapsPerPage * (pages_.size() + 4)) return;

  store(offset, bytes);
  for (; touches(); island = islands_.erase(island))
    range = {std::min(range.Begin, island->first), std::max(range.End, island->second)};
  if (range.Begin == received_) received_ = range.End;
  else islands_.emplace_hint(island, range.Begin, range.End);
}

void ReceiveBuffer::store(std::uint64_t offset, std::string_view bytes) {
  for (std::uint64_t place = offset - origin_; !bytes.empty();) {
    std::unique_ptr<char[]>& page = pages_[place / pageSize];
    if (!page) page = std::make_unique_for_overwrite<char[]>(pageSize);
    const std::size_t copied = bytes.copy(page.get() + place % pageSize, pageSize - place % pageSize);
    bytes.remove_prefix(copied);
    place += copied;
  }
}

std::string_view ReceiveBuffer::Peek() const {
  if (Readable() == 0) return {};
  const std::size_t begin = (consumed_ - origin_) % pageSize;
  return {pages_.begin()->second.get() + begin, std::min(Readable(), pageSize - begin)};
}

void ReceiveBuffer::Consume(std::size_t count) {
  consumed_ += std::min(count, Readable());
  pages_.erase(pages_.begin(), pages_.lower_bound((consumed_ - origin_) / pageSize));
  if (Readable() > 0 || HasGaps()) return;
  pages_.clear();
  origin_ = consumed_;
}

std::size_t ReceiveBuffer::Islands(std::uint64_t offset, std::span<Range> ranges) const {
  auto island = islands_.upper_bound(offset);
  if (island == islands_.begin()) island = islands_.end();
  const std::size_t count = std::min(ranges.size(), islands_.size());
  for (Range& range : ranges.first(count)) {
    island = std::prev(island == islands_.begin() ? islands_.end() : island);
    range = {island->first, island->second};
  }
  return count;
}

}  // namespace net::netstack
