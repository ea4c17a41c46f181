#include "net/netstack/tcp/receiver.h"

// The TCP of many apps can stop for good in the middle of an upload: on a line with losses, its congestion
// window falls to 0 if an ACK covers all of the few segments that are under way. So few segments don't share
// an ACK, and needless retransmissions are reported, which spares the peer timeouts. If it stops
// nevertheless, it is told that its window is closed: the timer with which it then probes also sets it going
// again.

namespace net::netstack {
namespace {

constexpr std::size_t scarceWindow = 4 << 10;
constexpr std::size_t unscaledWindow = 0xffff;
constexpr std::size_t firstReceiveWindow = 1 << 20;
constexpr std::uint32_t largestWindow = 8 << 20;

// At most this many segments that arrive in one round of the loop share an ACK.
constexpr int segmentsPerAck = 32;

// The first segments of a round share none.
constexpr int segmentsWithOwnAck = 3;

}  // namespace

void Receiver::Start(Moment now) {
  capacity_ = out_.ScalesWindow() ? firstReceiveWindow : unscaledWindow;
  measuredSince_ = now;
  publish(Memory::Plenty);
}

bool Receiver::IsNear(std::uint32_t sequence) const {
  return sequence - out_.Received.Next + largestWindow <= 2 * largestWindow;
}

bool Receiver::Input(const Segment& segment, Memory memory) {
  const auto ahead = static_cast<std::int32_t>(segment.Sequence - out_.Received.Next);
  if (ahead <= 0 && segment.Timestamp) noteTimestamp(*segment.Timestamp);
  const bool isEmpty = segment.Payload.empty() && !segment.Has(Segment::Fin);
  if (isEmpty || isFinished_) {
    // The peer asks whether this side is still there, or hasn't heard that all has arrived.
    if (ahead < 0) {
      out_.Received.IsAckDue = true;
      isShut_ = hasMore_ && !isShut_;
    }
    return false;
  }
  isShut_ = false;
  if (out_.Received.IsAckDue && arrived_ <= segmentsWithOwnAck) out_.SendAck();
  const std::uint64_t before = buffer_.Received();
  const bool hadGaps = buffer_.HasGaps();
  const std::int64_t offset = static_cast<std::int64_t>(before) + ahead;
  const bool isFurthest = std::cmp_greater_equal(offset + std::ssize(segment.Payload), buffer_.Furthest());
  store(offset, segment, memory);
  const std::size_t gained = buffer_.Received() - before;
  isFinished_ = end_ == buffer_.Received();
  out_.Received.Next += gained + isFinished_;
  publish(memory);
  if (ahead + std::ssize(segment.Payload) <= 0) publishDuplicate(segment);
  if (isFurthest) hasMore_ = !segment.IsPushed && knownWindow() > out_.LargestPayload();

  out_.Received.IsAckDue = true;
  const bool isAckUrgent = isFinished_ || hadGaps || gained == 0 || ++arrived_ % segmentsPerAck == 0;
  if (isAckUrgent) out_.SendAck();
  return gained > 0 || isFinished_;
}

// The peer learns from the next segment how long this one took, also if it was a retransmission.
void Receiver::noteTimestamp(std::uint32_t timestamp) {
  std::uint32_t& latest = out_.Received.Timestamp;
  if (Precedes(latest, timestamp)) latest = timestamp;
}

// The offset is negative for a segment from before the beginning of the stream.
void Receiver::store(std::int64_t offset, const Segment& segment, Memory memory) {
  const std::int64_t received = buffer_.Received();
  const std::int64_t windowEnd = std::max<std::int64_t>(buffer_.Consumed() + limit(memory), received);
  const std::int64_t end = offset + std::ssize(segment.Payload);
  if (segment.Has(Segment::Fin) && !end_ && end >= received && end <= windowEnd) end_ = end;

  const std::int64_t from = std::max(offset, received);
  const std::int64_t to =
      std::min<std::int64_t>({end, windowEnd, static_cast<std::int64_t>(end_.value_or(end))});
  if (from >= to) return;
  buffer_.Put(from, segment.Payload.substr(from - offset, to - from));
  latest_ = from;
}

std::size_t Receiver::limit(Memory memory) const {
  return memory == Memory::Plenty ? capacity_ : scarceWindow;
}

// The room that the peer has last heard of.
std::size_t Receiver::knownWindow() const {
  return std::max<std::int32_t>(out_.ToldWindowEnd() - out_.Received.Next, 0);
}

// Tells the transmitter the window and what has arrived beyond gaps.
void Receiver::publish(Memory memory) {
  Transmitter::Reception& told = out_.Received;
  told.Window = isShut_ ? 0 : limit(memory) - std::min(limit(memory), buffer_.Readable());
  told.Islands = {};
  if (!buffer_.HasGaps()) return;
  ReceiveBuffer::Range islands[Transmitter::MostIslands];
  const std::size_t count = buffer_.Islands(latest_, islands);
  const auto sequenceOf = [&](std::uint64_t offset) {
    return static_cast<std::uint32_t>(told.Next + (offset - buffer_.Received()));
  };
  for (std::size_t i = 0; i < count; ++i)
    told.Islands[i] = {sequenceOf(islands[i].Begin), sequenceOf(islands[i].End)};
}

// Lets the next ACK report that the whole segment had arrived before, as in RFC 2883.
void Receiver::publishDuplicate(const Segment& segment) {
  auto& islands = out_.Received.Islands;
  std::shift_right(islands.begin(), islands.end(), 1);
  islands[0] = {segment.Sequence, segment.Sequence + static_cast<std::uint32_t>(segment.Payload.size())};
}

void Receiver::PrepareOutput(Memory memory, Moment now, Moment::duration roundTrip) {
  arrived_ = 0;
  if (isFinished_) return;
  grow(now, roundTrip);
  publish(memory);
  const bool hasOpenedWide = out_.Received.Window >= 2 * knownWindow() + out_.LargestPayload();
  out_.Received.IsAckDue |= hasOpenedWide;
}

// A reader that takes half of the window within two round trips is about to be slowed down by it.
void Receiver::grow(Moment now, Moment::duration roundTrip) {
  if (capacity_ == unscaledWindow || buffer_.Consumed() - consumedBefore_ < capacity_ / 2) return;
  if (now - measuredSince_ < 2 * roundTrip) capacity_ = std::min<std::size_t>(2 * capacity_, largestWindow);
  measuredSince_ = now;
  consumedBefore_ = buffer_.Consumed();
}

void Receiver::Discard() {
  isFinished_ = AtEnd();
  buffer_ = {};
}

}  // namespace net::netstack
