// The packets that a stack is about to send. They wait here until the loop hands them to the stack's owner,
// so that the owner's code never runs inside a call to the stack.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "net/io/loop.h"
#include "net/netstack/ip/packet.h"

namespace net::netstack {

// It must be owned by a shared_ptr, because a hook may destroy its other owners.
class Outbox : public std::enable_shared_from_this<Outbox> {
 public:
  struct Hooks {
    std::function<void(std::string_view packet)> Send;
    std::function<void()> BatchEnded;
  };

  // Of packets; see Stack::Options.
  struct Sizes {
    std::size_t Mtu;
    std::size_t LargestFromPeers;
  };

  Outbox(Loop& loop, const Sizes& sizes, Hooks hooks);

  const Sizes& Limits() const { return limits_; }

  // Queues a message of TCP, UDP or ICMP, in fragments if it exceeds the MTU. `write` is called with the room
  // for its `size` bytes and need not write the checksum. The message is dropped if the queue is full.
  template <class Write>
  void Add(const Ip& source, const Ip& destination, Protocol protocol, std::size_t size, const Write& write) {
    Add(source, destination, protocol, size, write, limits_.Mtu);
  }

  // Like Add, for a path whose MTU is smaller than the stack's.
  template <class Write>
  void Add(const Ip& source, const Ip& destination, Protocol protocol, std::size_t size, const Write& write,
           std::size_t mtu) {
    if (isFull()) return;
    Packet packet{source, destination, protocol};
    const std::span<char> message = append(HeaderSize(packet), size);
    write(message);
    finish(packet, message, mtu);
  }

  // Calls the hooks now instead of in the loop's next round. Only for callbacks of the loop itself.
  void Flush();

  // Drops what is queued for this address.
  void DropTo(const Ip& destination);

  // Hands over what is queued, unless a hook is calling. No hook is called afterwards.
  void Close();

 private:
  static constexpr std::size_t longestQueue = 8 << 20;  // bytes

  struct Entry {
    Ip Destination;
    std::size_t Size;
    bool IsDropped = false;
  };
  struct Batch {
    std::string Bytes;  // the packets, back to back
    std::vector<Entry> Entries;
  };

  bool isFull() const { return !hooks_ || waiting_.Bytes.size() >= longestQueue; }
  std::span<char> append(std::size_t headerSize, std::size_t size);
  void finish(Packet& packet, std::span<char> message, std::size_t mtu);

  const Sizes limits_;
  std::shared_ptr<const Hooks> hooks_;  // null once closed; shared with a call in progress
  Batch waiting_;
  Batch leaving_;  // what Flush is working on
  std::uint32_t lastId_;
  Timer timer_;
};

}  // namespace net::netstack
