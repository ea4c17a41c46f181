#include "net/netstack/tcp/receiver.h"

#include <lwip/priv/tcp_priv.h>

namespace net::netstack {
namespace {

constexpr std::size_t scarceWindow = 4 << 10;
constexpr std::size_t unscaledWindow = 0xffff;
constexpr std::size_t firstReceiveWindow = 1 << 20;
constexpr std::size_t largestWindow = 8 << 20;

// At most this many segments that arrive in one round of the loop share an ACK.
constexpr int segmentsPerAck = 8;

}  // namespace

void Receiver::Start(Moment now) {
  capacity_ = block_->flags & TF_WND_SCALE ? firstReceiveWindow : unscaledWindow;
  measuredSince_ = now;
  // This is not the advertised window. It only sets how far off a sequence number may be.
  block_->rcv_wnd = largestWindow;
}

bool Receiver::Input(const Segment& segment, Memory memory) {
  if (isFinished_ || (segment.Payload.empty() && !segment.Has(Segment::Fin))) return false;
  const std::uint64_t before = buffer_.Received();
  const bool hadGaps = buffer_.HasGaps();
  store(before + static_cast<std::int32_t>(segment.Sequence - block_->rcv_nxt), segment, memory);
  const std::size_t gained = buffer_.Received() - before;
  block_->rcv_nxt += gained;
  publish(memory);

  isFinished_ = end_ == buffer_.Received();
  const bool isAckUrgent = hadGaps || gained == 0 || ++unacknowledged_ == segmentsPerAck;
  if (isFinished_) block_.InputFin();
  else if (isAckUrgent) block_.SendAck();
  if (isFinished_ || isAckUrgent) unacknowledged_ = 0;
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

// Writes the window and the SACK blocks where lwIP takes them from.
void Receiver::publish(Memory memory) {
  block_->rcv_ann_wnd = limit(memory) - std::min(limit(memory), buffer_.Readable());
  ReceiveBuffer::Range islands[LWIP_TCP_MAX_SACK_NUM];
  const std::size_t count = buffer_.Islands(latest_, islands);
  const auto sequenceOf = [&](std::uint64_t offset) -> u32_t {
    return block_->rcv_nxt + (offset - buffer_.Received());
  };
  for (std::size_t i = 0; i < std::size(islands); ++i)
    block_->rcv_sacks[i] = i < count
                               ? tcp_sack_range{sequenceOf(islands[i].Begin), sequenceOf(islands[i].End)}
                               : tcp_sack_range{};
}

void Receiver::PrepareOutput(Memory memory, Moment now, Moment::duration roundTrip) {
  if (isFinished_) return;
  grow(now, roundTrip);
  publish(memory);
  const std::int64_t known = std::max<std::int32_t>(block_->rcv_ann_right_edge - block_->rcv_nxt, 0);
  const bool hasOpenedWide = block_->rcv_ann_wnd >= 2 * known + block_->mss;
  if (std::exchange(unacknowledged_, 0) > 0 || hasOpenedWide) tcp_ack_now(block_);
}

// A reader that takes half of the window within two round trips is about to be slowed down by it.
void Receiver::grow(Moment now, Moment::duration roundTrip) {
  if (capacity_ == unscaledWindow || buffer_.Consumed() - consumedBefore_ < capacity_ / 2) return;
  if (now - measuredSince_ < 2 * roundTrip) capacity_ = std::min(2 * capacity_, largestWindow);
  measuredSince_ = now;
  consumedBefore_ = buffer_.Consumed();
}

void Receiver::Discard() {
  isFinished_ = AtEnd();
  buffer_ = {};
}

}  // namespace net::netstack
