// TCP segments as they arrive.
#pragma once

#include "net/netstack/ip/outbox.h"

namespace net::netstack {

// Compares sequence numbers, which wrap around.
inline bool Precedes(std::uint32_t a, std::uint32_t b) { return static_cast<std::int32_t>(a - b) < 0; }

struct SackBlock {
  std::uint32_t Begin = 0;
  std::uint32_t End = 0;
};

// What each side tells the other in its SYN.
struct Terms {
  std::uint16_t SegmentSize = 536;  // the most payload that it takes in one segment
  std::optional<std::uint8_t> WindowShift;  // absent if it knows no window scaling
  bool AllowsSack = false;
  std::optional<std::uint32_t> Timestamp;  // of the peer; an answer returns it

  static Terms Read(std::string_view options);
  std::string Write() const;
};

// The option that returns the peer's timestamp (RFC 7323). Our own never changes: the peer only checks that
// it doesn't go back, and nothing here asks for its return.
std::string TimestampOption(std::uint32_t returned);

struct Segment {
  enum Flag : std::uint8_t { Fin = 1, Syn = 2, Rst = 4, Push = 8, Ack = 16 };
  static constexpr std::size_t HeaderSize = 20;  // without options
  static constexpr std::size_t TimestampSize = 12;

  net::Path Path;  // as seen by the receiver
  std::uint32_t Sequence = 0;
  std::uint32_t Acknowledged = 0;
  std::uint8_t Flags = 0;  // parsing leaves out Push
  std::uint16_t Window = 0;  // not yet scaled
  std::string_view Options;  // parsing leaves out the timestamp after the handshake
  std::string_view Payload;
  bool IsPushed = false;  // its sender had nothing more to send
  std::optional<std::uint32_t> Timestamp;

  bool Has(Flag flag) const { return Flags & flag; }

  // Whether the segment is a plain SYN, which asks for a new connection.
  bool Opens() const { return Flags == Syn; }

  // Returns the blocks of the SACK option, followed by empty ones.
  std::array<SackBlock, 4> SackBlocks() const;

  // Whether the sender has received something twice (RFC 2883).
  bool ReportsDuplicate() const;

  // Writes HeaderSize bytes and the options. The checksum is left at 0.
  void WriteHeader(char* to) const;
};

// Returns nullopt if the header is malformed or the checksum is wrong.
std::optional<Segment> ParseSegment(const Packet& packet);

// Replies to a segment that belongs to no connection.
void SendReset(Outbox& outbox, const Segment& stray);

}  // namespace net::netstack
