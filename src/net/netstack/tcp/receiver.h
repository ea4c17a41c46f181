// The receiving half of an established connection: it stores the payload, sizes the window and decides when
// to acknowledge. The window begins at 1 MiB and grows to 8 MiB while it limits the speed.
// What has arrived can still be read once the connection has ended.
#pragma once

#include "net/netstack/tcp/receive_buffer.h"
#include "net/netstack/tcp/transmitter.h"

namespace net::netstack {

// Whether the limits of the peer and the stack leave memory. If not, a connection gets just enough to go on.
enum class Memory { Plenty, Scarce };

class Receiver {
 public:
  explicit Receiver(Transmitter& transmitter) : out_(transmitter) {}

  // To be called when the handshake has ended, with `Received.Next` of the transmitter at the first byte.
  void Start(Moment now);

  // Whether a segment with this sequence number can belong to the connection.
  bool IsNear(std::uint32_t sequence) const;

  // Takes the payload and the FIN of a segment, and returns whether there is something new to read.
  bool Input(const Segment& segment, Memory memory);

  // Updates the window, and notes whether the peer should hear of it.
  void PrepareOutput(Memory memory, Moment now, Moment::duration roundTrip);

  std::string_view Peek() const { return buffer_.Peek(); }
  void Consume(std::size_t count) { buffer_.Consume(count); }
  void ConsumeAll() { buffer_.Consume(buffer_.Readable()); }
  bool AtEnd() const { return isFinished_ && buffer_.Readable() == 0; }
  std::size_t BufferedBytes() const { return buffer_.Memory(); }

  // Whether all that the peer will ever send has arrived.
  bool IsFinished() const { return isFinished_; }

  // Frees what is unread. The stream then never reaches its end, unless it had already.
  void Discard();

 private:
  std::size_t limit(Memory memory) const;
  void noteTimestamp(std::uint32_t timestamp);
  void store(std::int64_t offset, const Segment& segment, Memory memory);
  std::size_t knownWindow() const;
  void publish(Memory memory);
  void publishDuplicate(const Segment& segment);
  void grow(Moment now, Moment::duration roundTrip);

  Transmitter& out_;
  ReceiveBuffer buffer_;
  std::size_t capacity_ = 0;  // how far the peer may be ahead of the reader
  std::uint64_t latest_ = 0;  // the offset of the segment that arrived last
  std::optional<std::uint64_t> end_;  // the offset of the FIN
  bool isFinished_ = false;  // all up to the FIN has arrived
  int arrived_ = 0;  // segments since the last output
  bool hasMore_ = false;  // the peer, whose furthest segment was not its last and left room for the next
  bool isShut_ = false;  // the peer is told so, although it has room
  Moment measuredSince_;
  std::uint64_t consumedBefore_ = 0;  // at measuredSince_
};

}  // namespace net::netstack
