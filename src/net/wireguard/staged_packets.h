// The packets of one peer that wait for a handshake.
#pragma once

#include <list>
#include <vector>

#include "net/wireguard/bytes.h"

namespace net::wireguard {

inline constexpr std::size_t mostStagedPackets = 128;  // of one peer
inline constexpr std::size_t mostStagedBytes = 8 << 20;  // of all peers of an engine

class StagedPackets {
 public:
  // `total` counts the bytes that all peers of the engine hold, and must outlive the object.
  explicit StagedPackets(std::size_t& total) : total_(total) {}
  StagedPackets(const StagedPackets&) = delete;
  ~StagedPackets() { Clear(); }

  bool Empty() const { return packets_.empty(); }

  // At a limit this peer's oldest packets make room. If that is not enough, the new one is dropped too.
  void Push(Bytes packet) {
    const auto fits = [&] { return total_ + costOf(packet) <= mostStagedBytes; };
    while (!Empty() && (packets_.size() == mostStagedPackets || !fits())) Pop();
    if (!fits()) return;
    packets_.emplace_back(packet.begin(), packet.end());
    total_ += costOf(packet);
  }

  // Removes and returns the oldest packet. There must be one.
  std::vector<std::uint8_t> Pop() {
    std::vector<std::uint8_t> packet = std::move(packets_.front());
    packets_.pop_front();
    total_ -= costOf(packet);
    return packet;
  }

  void Clear() {
    while (!Empty()) Pop();
  }

 private:
  // With what the list and the allocator add, which outweighs a small packet.
  static std::size_t costOf(Bytes packet) { return packet.size() + 64; }

  std::size_t& total_;
  std::list<std::vector<std::uint8_t>> packets_;
};

}  // namespace net::wireguard
