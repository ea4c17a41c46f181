#include "net/netstack/tcp/receiver.h"

namespace net::netstack {
namespace {

constexpr std::size_t scarceWindow = 4 << 10;
constexpr std::size_t unscaledWindow = 0xffff;
constexpr std::size_t firstReceiveWindow = 1 << 20;
constexpr std::uint32_t largestWindow = 8 << 20;

// At most this many segments that arrive in one round of the loop share an ACK.
constexpr int segmentsPerAck = 32;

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
  const bool isEmpty = segment.Payload.empty() && !segment.Has(Segment::Fin);
  if (isEmpty || isFinished_) {
    // The peer asks whether this side is still there, or hasn't heard that all has arrived.
    out_.Received.IsAckDue |= ahead < 0;
    return false;
  }
  const std::uint64_t before = buffer_.Received();
  const bool hadGaps = buffer_.HasGaps();
  store(static_cast<std::int64_t>(before) + ahead, segment, memory);
  const std::size_t gained = buffer_.Received() - before;
  isFinished_ = end_ == buffer_.Received();
  out_.Received.Next += gained + isFinished_;
  publish(memory);

  out_.Received.IsAckDue = true;
  const bool isAckUrgent = isFinished_ || hadGaps || gained == 0 || ++unacknowledged_ == segmentsPerAck;
  if (isAckUrgent) {
    out_.SendAck();
    unacknowledged_ = 0;
  }
  return gained > 0 || isFinished_;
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

// Tells the transmitter the window and what has arrived beyond gaps.
void Receiver::publish(Memory memory) {
  Transmitter::Reception& told = out_.Received;
  told.Window = limit(memory) - std::min(limit(memory), buffer_.Readable());
  told.Islands = {};
  if (!buffer_.HasGaps()) return;
  ReceiveBuffer::Range islands[std::tuple_size_v<decltype(told.Islands)>];
  const std::size_t count = buffer_.Islands(latest_, islands);
  const auto sequenceOf = [&](std::uint64_t offset) {
    return static_cast<std::uint32_t>(told.Next + (offset - buffer_.Received()));
  };
  for (std::size_t i = 0; i < count; ++i)
    told.Islands[i] = {sequenceOf(islands[i].Begin), sequenceOf(islands[i].End)};
}

void Receiver::PrepareOutput(Memory memory, Moment now, Moment::duration roundTrip) {
  unacknowledged_ = 0;
  if (isFinished_) return;
  grow(now, roundTrip);
  publish(memory);
  const std::size_t known = std::max<std::int32_t>(out_.ToldWindowEnd() - out_.Received.Next, 0);
  const bool hasOpenedWide = out_.Received.Window >= 2 * known + out_.LargestPayload();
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
