// The bytes of a stream from the first that the peer has not acknowledged. Offsets count from the beginning
// of the stream. An empty buffer holds no memory.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "net/netstack/tcp/numbered_queue.h"

namespace net::netstack {

class SendBuffer {
 public:
  std::uint64_t Begin() const { return begin_; }
  std::uint64_t End() const { return end_; }
  std::size_t Size() const { return end_ - begin_; }
  std::size_t Memory() const { return pages_.Size() * pageSize; }

  void Append(std::string_view bytes);

  // Fills `to` with the bytes from this offset on, which must be there.
  void Copy(std::uint64_t offset, std::span<char> to) const;

  // Forgets all before this offset, which must lie between Begin and End.
  void DropBefore(std::uint64_t offset);

  void Clear() { DropBefore(end_); }

 private:
  static constexpr std::size_t pageSize = 4 << 10;

  std::uint64_t begin_ = 0;
  std::uint64_t end_ = 0;
  std::uint64_t origin_ = 0;  // the offset at which the first page begins
  NumberedQueue<std::unique_ptr<char[]>> pages_;
};

}  // namespace net::netstack
