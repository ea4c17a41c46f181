#include "net/netstack/tcp/send_buffer.h"

#include <algorithm>
#include <cassert>

namespace net::netstack {

void SendBuffer::Append(std::string_view bytes) {
  if (pages_.IsEmpty()) origin_ = end_;
  while (!bytes.empty()) {
    const std::size_t used = (end_ - origin_) % pageSize;
    if (used == 0) pages_.Push(std::make_unique_for_overwrite<char[]>(pageSize));
    const std::size_t copied = bytes.copy(pages_[pages_.End() - 1].get() + used, pageSize - used);
    bytes.remove_prefix(copied);
    end_ += copied;
  }
}

void SendBuffer::Copy(std::uint64_t offset, std::span<char> to) const {
  assert(offset >= begin_ && offset + to.size() <= end_);
  for (std::size_t place = offset - origin_; !to.empty();) {
    const std::size_t count = std::min(to.size(), pageSize - place % pageSize);
    std::copy_n(pages_[pages_.Begin() + place / pageSize].get() + place % pageSize, count, to.data());
    to = to.subspan(count);
    place += count;
  }
}

void SendBuffer::DropBefore(std::uint64_t offset) {
  assert(offset >= begin_ && offset <= end_);
  begin_ = offset;
  if (begin_ == end_) return pages_.Clear();
  for (; begin_ - origin_ >= pageSize; origin_ += pageSize) pages_.Pop();
}

}  // namespace net::netstack
