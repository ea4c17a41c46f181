// An allocator for the library that counts what it holds. Flow control alone doesn't bound that: a peer can
// make it keep kilobytes for each byte that arrives out of order. Internal to net/quic.
#pragma once

#include <ngtcp2/ngtcp2.h>

namespace net::quic {

class MeteredHeap {
 public:
  MeteredHeap();
  MeteredHeap(const MeteredHeap&) = delete;

  const ngtcp2_mem* Native() const { return &native_; }
  std::size_t Used() const { return used_; }

 private:
  std::size_t used_ = 0;
  const ngtcp2_mem native_;
};

}  // namespace net::quic
