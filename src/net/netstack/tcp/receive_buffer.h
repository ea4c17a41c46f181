// The received bytes of a connection, in order or not. Offsets count from the beginning of the stream.
//
// Bytes are stored at their final place in pages, so the memory depends only on the range of offsets and not
// on how the peer cuts its segments. An empty buffer holds no page.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string_view>

namespace net::netstack {

class ReceiveBuffer {
 public:
  struct Range {
    std::uint64_t Begin = 0;
    std::uint64_t End = 0;
  };

  std::uint64_t Consumed() const { return consumed_; }

  // The offset of the first missing byte.
  std::uint64_t Received() const { return received_; }

  // The offset after the last byte that has arrived, be it beyond gaps.
  std::uint64_t Furthest() const { return islands_.empty() ? received_ : islands_.rbegin()->second; }

  std::size_t Readable() const { return received_ - consumed_; }
  bool HasGaps() const { return !islands_.empty(); }
  std::size_t Memory() const;

  // `offset` must not be below Received. The bytes are dropped if they would open too many gaps.
  void Put(std::uint64_t offset, std::string_view bytes);

  std::string_view Peek() const;
  void Consume(std::size_t count);

  // Fills `ranges` with what has arrived beyond gaps, from the range around `offset` downwards, and returns
  // their number.
  std::size_t Islands(std::uint64_t offset, std::span<Range> ranges) const;

 private:
  void store(std::uint64_t offset, std::string_view bytes);

  std::uint64_t consumed_ = 0;
  std::uint64_t received_ = 0;
  std::uint64_t origin_ = 0;  // the offset at which page 0 begins
  std::map<std::uint64_t, std::unique_ptr<char[]>> pages_;  // by number
  std::map<std::uint64_t, std::uint64_t> islands_;  // from begin to end; none touches another
};

}  // namespace net::netstack
