#include "net/netstack/tcp/sender.h"

// What is written has three parts: up to `acknowledged_`, which is forgotten; up to `next_`, which is sent;
// and the rest. `sent_` holds the second part as segments without gaps between them. Each of them is in
// flight, or lost and waiting to be resent, or was delivered beyond one that was not. The first two kinds are
// chained.
//
// After a timeout all that is not acknowledged counts as unsent again. So `next_` may go back, and an ACK may
// reach beyond it, but never beyond `highest_`.

namespace net::netstack {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t smallestSegment = 256;  // whatever the peer asks for
constexpr int overtakingSegments = 3;  // show a loss while none has been late
constexpr Moment::duration largestReorderingWindow = 100ms;  // or a round trip
constexpr int mostProbes = 3;
constexpr int patience = 1500;  // times the delay of an ACK
constexpr Moment::duration probeMargin = 10ms;
constexpr Moment::duration longestHandshake = 400ms;
constexpr Moment::duration longestTimeout = 60s;
constexpr int mostDoublings = 4;  // of the timeout, so that a peer who was away is soon found again

}  // namespace

void Sender::Start(const Terms& peer, std::size_t window, Moment::duration handshake,
                   Moment::duration ackDelay) {
  first_ = out_.Sequence;
  const std::size_t options = peer.Timestamp ? Segment::TimestampSize : 0;  // SegmentSize includes them
  segmentSize_ = std::clamp(std::max<std::size_t>(peer.SegmentSize, options) - options, smallestSegment,
                            out_.LargestPayload());
  windowShift_ = peer.WindowShift.value_or(0);
  hasSack_ = peer.AllowsSack;
  windowEnd_ = window;
  windowSequence_ = out_.Received.Next;
  ackDelay_ = ackDelay;

  // A longer handshake has probably lost a segment. Either way the first segment of data is measured afresh.
  const Moment::duration roundTrip = std::min(handshake, longestHandshake);
  bbr_.Start(segmentSize_, roundTrip);
  measure(roundTrip, {});
  isMeasured_ = false;
}

bool Sender::IsNear(std::uint32_t acknowledged) const {
  constexpr std::int64_t oldest = -2 * static_cast<std::int64_t>(LargestBacklog);
  const std::int64_t ahead = static_cast<std::int32_t>(acknowledged - sequenceOf(acknowledged_));
  return ahead >= oldest && ahead <= static_cast<std::int64_t>(highest_ - acknowledged_);
}

void Sender::append(Number number, State state) {
  Sent& sent = sent_[number];
  Chain& chain = chainOf(state);
  sent.State = state;
  sent.Previous = std::exchange(chain.Last, number);
  sent.Next = none;
  (sent.Previous == none ? chain.First : sent_[sent.Previous].Next) = number;
  if (state == State::InFlight) bytesInFlight_ += sent.Size();
}

void Sender::remove(Number number) {
  const Sent& sent = sent_[number];
  Chain& chain = chainOf(sent.State);
  (sent.Previous == none ? chain.First : sent_[sent.Previous].Next) = sent.Next;
  (sent.Next == none ? chain.Last : sent_[sent.Next].Previous) = sent.Previous;
  if (sent.State == State::InFlight) bytesInFlight_ -= sent.Size();
}

bool Sender::Input(const Segment& segment, Moment now) {
  const auto ahead = static_cast<std::int32_t>(segment.Acknowledged - sequenceOf(acknowledged_));
  const std::uint64_t windowBefore = windowEnd_;
  const bool wasBlocked = isBlocked();
  if (timeoutDeadline() < now) awakeSince_ = now;
  std::size_t delivered = ahead > 0 ? acknowledge(acknowledged_ + ahead, now) : 0;
  if (ahead >= 0) updateWindow(segment, ahead > 0);
  if (hasSack_ && !segment.Options.empty()) {
    for (const SackBlock& sack : segment.SackBlocks()) {
      const std::uint32_t from = sack.Begin - sequenceOf(acknowledged_);
      const std::uint32_t to = sack.End - sequenceOf(acknowledged_);
      if (from < to && to <= next_ - acknowledged_)
        delivered += acknowledgeSelectively(acknowledged_ + from, acknowledged_ + to, now);
    }
    if (segment.ReportsDuplicate()) widenReorderingWindow(now);
  }
  if (recoveringUntil_ && acknowledged_ >= *recoveringUntil_) recoveringUntil_.reset();

  if (ahead > 0 || delivered > 0) {
    deliveredAt_ = now;
    if (ahead > 0) waitsSince_ = now;
    probes_ = duplicateAcks_ = unanswered_ = 0;
    if (sample_) {
      measure(*std::exchange(sample_, std::nullopt), now);
      timeouts_ = 0;
    }
    bbr_.Update(bytesInFlight_, now);
  } else if (!hasSack_ && ahead == 0 && segment.Payload.empty() && windowEnd_ == windowBefore) {
    if (!sent_.IsEmpty() && ++duplicateAcks_ == overtakingSegments) beginRecovery(sent_.Begin(), now);
  }
  if (windowEnd_ > windowBefore) {
    waitsSince_ = now;
    if (wasBlocked) timeouts_ = 0;  // they were probes of the window
  }
  if (isBlocked()) unanswered_ = 0;  // a peer may keep its window closed for as long as it answers
  noteWait(now);
  announceSequence();
  return ahead > 0;
}

// Forgets what lies before this offset, and returns the size of the segments that this tells were delivered.
std::size_t Sender::acknowledge(std::uint64_t until, Moment now) {
  std::size_t bytes = 0;
  for (; !sent_.IsEmpty() && sent_[sent_.Begin()].End <= until; sent_.Pop())
    bytes += deliver(sent_.Begin(), until, now);
  if (!sent_.IsEmpty()) {
    Sent& first = sent_[sent_.Begin()];
    const std::size_t part = until - std::min(until, first.Begin);
    if (first.State == State::InFlight) bytesInFlight_ -= part;
    first.Begin += part;
  }
  acknowledged_ = until;
  repeats_ |= next_ < until;
  next_ = std::max(next_, until);
  buffer_.DropBefore(std::min(until, buffer_.End()));
  return bytes;
}

// Returns the size of the segments that lie wholly in the range and were not known to be delivered.
std::size_t Sender::acknowledgeSelectively(std::uint64_t begin, std::uint64_t end, Moment now) {
  Number first = sent_.Begin();
  for (Number last = sent_.End(); first < last;) {
    const Number middle = first + (last - first) / 2;
    if (sent_[middle].Begin < begin) first = middle + 1;
    else last = middle;
  }
  std::size_t bytes = 0;
  Number number = first;
  while (number < sent_.End() && sent_[number].End <= end) {
    bytes += deliver(number, end, now);
    number += sent_[number].DeliveredRun;
  }
  // The next ACK will probably report them again.
  if (number > first) sent_[first].DeliveredRun = static_cast<std::uint32_t>(number - first);
  return bytes;
}

// Notes that a segment was delivered, as the peer has reported for all up to `end`. Returns its size unless
// that was known.
std::size_t Sender::deliver(Number number, std::uint64_t end, Moment now) {
  Sent& sent = sent_[number];
  if (sent.State == State::Delivered) return 0;
  bbr_.NoteDelivered(sent.SendState, sent.Size(), now);
  const Moment::duration roundTrip = now - sent.SendState.SentAt;
  const bool isCertain = sent.EndsAlone && sent.End == end;
  // An acknowledgement that comes too soon after a retransmission is meant for the original.
  const bool isOriginal = sent.IsResent && !isCertain && roundTrip < bbr_.MinRoundTrip();
  if (sent.State == State::Lost || isOriginal) widenReorderingWindow(now);
  if (isCertain && sent.SendState.SentAt >= awakeSince_) sample_ = roundTrip;
  if (!isOriginal && sent.Order > latestDelivered_) {
    latestDelivered_ = sent.Order;
    latestIsResent_ = sent.IsResent;
    latestRoundTrip_ = roundTrip;
  }
  remove(number);
  sent.State = State::Delivered;
  return sent.Size();
}

// A segment that was overtaken tells of an older window. But a peer that runs out of memory takes its window
// back, without acknowledging anything: at once if it closes it, and else when nothing gets through.
void Sender::updateWindow(const Segment& segment, bool isNew) {
  const std::uint64_t end = acknowledged_ + (std::uint64_t{segment.Window} << windowShift_);
  const auto newer = static_cast<std::int32_t>(segment.Sequence - windowSequence_);
  const bool isOlder = newer < 0 || (newer == 0 && end < windowEnd_ && segment.Window > 0 && timeouts_ == 0);
  if (!isNew && isOlder) return;
  windowEnd_ = end;
  windowSequence_ = segment.Sequence;
}

// The number of segments without content. Beyond its window the peer would discard them.
void Sender::announceSequence() {
  out_.Sequence = sequenceOf(std::max(acknowledged_, std::min(highest_, windowEnd_)));
}

// A segment was thought lost and was delivered after all.
void Sender::widenReorderingWindow(Moment now) {
  if (now - widenedAt_ < smoothedRoundTrip_) return;
  widenedAt_ = now;
  reorderingWindow_ = std::clamp(2 * reorderingWindow_, smoothedRoundTrip_ / 4 + 1ms,
                                 std::max(smoothedRoundTrip_, largestReorderingWindow));
}

// As in RFC 6298.
void Sender::measure(Moment::duration sample, Moment now) {
  if (!std::exchange(isMeasured_, true)) {
    smoothedRoundTrip_ = sample;
    roundTripVariation_ = sample / 2;
  }
  bbr_.MeasureRoundTrip(sample, now);
  roundTripVariation_ += (std::chrono::abs(sample - smoothedRoundTrip_) - roundTripVariation_) / 4;
  smoothedRoundTrip_ += (sample - smoothedRoundTrip_) / 8;
}

Moment Sender::lossDeadline(const Sent& sent) const {
  if (sent.Order > latestDelivered_) return Moment::max();
  const bool isOvertaken = sent.Order + overtakingSegments <= latestDelivered_;
  if (isOvertaken && reorderingWindow_ == 0s && !latestIsResent_) return sent.SendState.SentAt;
  return sent.SendState.SentAt + std::max(latestRoundTrip_, smoothedRoundTrip_) +
         std::max(reorderingWindow_, smoothedRoundTrip_ / 4 + 1ms);
}

Moment Sender::probeDeadline() const {
  if (inFlight_.IsEmpty() || probes_ == mostProbes) return Moment::max();
  const Sent& last = sent_[inFlight_.Last];
  if (!fitsPeerWindow(last)) return Moment::max();
  const bool mayBeDelayed = inFlight_.First == inFlight_.Last && !recoveringUntil_;
  const auto wait = (2 * smoothedRoundTrip_ + (mayBeDelayed ? ackDelay_ : probeMargin)) * (1 << probes_);
  return std::max(last.SendState.SentAt, deliveredAt_) + wait;
}

Moment Sender::timeoutDeadline() const {
  if (waitsSince_ == Moment::max()) return waitsSince_;
  const Moment::duration first = smoothedRoundTrip_ + std::max(4 * roundTripVariation_, ackDelay_);
  // Probes of a closed window are answered, and would keep a phone awake.
  const int doublings = std::min(timeouts_, isBlocked() ? mostTimeouts : mostDoublings);
  return waitsSince_ + std::min(first * (1 << doublings), longestTimeout);
}

Moment Sender::Deadline() const {
  const Moment next = std::min(waitsForPace_ ? bbr_.NextSendAt() : Moment::max(), timeoutDeadline());
  if (inFlight_.IsEmpty()) return next;
  return std::min({next, lossDeadline(sent_[inFlight_.First]), probeDeadline()});
}

// Whether only the peer's closed window keeps bytes from it.
bool Sender::isBlocked() const { return acknowledged_ < buffer_.End() && windowEnd_ <= acknowledged_; }

void Sender::noteWait(Moment now) {
  const bool awaitsAnswer = acknowledged_ < next_ || isBlocked();
  waitsSince_ = awaitsAnswer ? std::min(waitsSince_, now) : Moment::max();
}

void Sender::expire(Moment now) {
  if (timeoutDeadline() > now) return;
  waitsSince_ = now;
  ++timeouts_;
  if (++unanswered_ == 1) silentSince_ = now;
  if (isBlocked()) {
    highest_ = std::max(highest_, acknowledged_ + 1);
    return out_.Send(sequenceOf(acknowledged_), 0, buffer_, acknowledged_, 1);
  }
  forgetSent();
  next_ = acknowledged_;
  repeats_ = true;
  bbr_.Restart(now);
  recoveringUntil_.reset();
  probes_ = mostProbes;
}

// Time alone doesn't tell, as this process may have stood still.
bool Sender::HasGivenUp(Moment now) const {
  return unanswered_ > mostTimeouts && now - silentSince_ >= patience * ackDelay_;
}

void Sender::detectLosses(Moment now) {
  while (!inFlight_.IsEmpty() && lossDeadline(sent_[inFlight_.First]) <= now) {
    const Number number = inFlight_.First;
    remove(number);
    append(number, State::Lost);
    bbr_.NoteLost(sent_[number].Size());
    if (!recoveringUntil_) beginRecovery(number, now);
  }
}

// The first retransmission doesn't wait until the window has room.
void Sender::beginRecovery(Number firstLost, Moment now) {
  recoveringUntil_ = next_;
  reorderingWindow_ -= reorderingWindow_ / 16;
  if (fitsPeerWindow(sent_[firstLost])) resend(firstLost, now);
}

void Sender::resend(Number number, Moment now) {
  remove(number);
  sent_[number].IsResent = true;
  sent_[number].EndsAlone = false;
  depart(number, now);
}

void Sender::depart(Number number, Moment now) {
  Sent& sent = sent_[number];
  sent.SendState = bbr_.NoteSent(sent.Size(), bytesInFlight_, now);
  sent.Order = ++transmissions_;
  if (number == sent_.Begin()) waitsSince_ = now;  // the others may arrive one by one without it
  append(number, State::InFlight);

  const std::size_t size = std::min(sent.End, buffer_.End()) - sent.Begin;
  const bool isLast = sent.Begin + size == buffer_.End();
  const int flags = (sent.End > buffer_.End() ? Segment::Fin : 0) | (isLast ? Segment::Push : 0);
  out_.Send(sequenceOf(sent.Begin), static_cast<std::uint8_t>(flags), buffer_, sent.Begin, size);
}

void Sender::Output(Moment now) {
  expire(now);
  detectLosses(now);
  if (probeDeadline() <= now) {
    ++probes_;
    resend(inFlight_.Last, now);
  }
  if (!waitsForPace_) bbr_.Rest(now);
  while (bbr_.NextSendAt() <= now && sendBurst(now)) {
  }
  const bool hasMore = !lost_.IsEmpty() || !HasSentAll();
  const bool hasRoom = bytesInFlight_ < CongestionWindow();
  waitsForPace_ = hasMore && hasRoom && bbr_.NextSendAt() > now;
  if (!hasMore && hasRoom) bbr_.NoteApplicationLimited(bytesInFlight_);

  noteWait(now);
  announceSequence();
}

// Returns whether anything was sent.
bool Sender::sendBurst(Moment now) {
  const std::uint64_t before = transmissions_;
  const std::size_t most = std::min(CongestionWindow(), bytesInFlight_ + bbr_.SendQuantum());
  while (!lost_.IsEmpty() && bytesInFlight_ < most && fitsPeerWindow(sent_[lost_.First]))
    resend(lost_.First, now);
  while (!HasSentAll() && sendNext(most, now)) {
  }
  return transmissions_ != before;
}

// Once bytes are sent again, the first segment is a little shorter than before. So it and those that follow
// end elsewhere, and their ACKs can't be taken for those of the first transmissions.
std::size_t Sender::shifted(std::size_t size) {
  repeats_ &= next_ < highest_;
  const std::size_t less = 1 + transmissions_ % 64;
  if (!repeats_ || size == Unsent() || size <= less) return size;
  repeats_ = false;
  return size - less;
}

// Sends a segment of what is new. Returns false if there is no room for it.
bool Sender::sendNext(std::size_t most, Moment now) {
  const std::size_t room = windowEnd_ - std::min(windowEnd_, next_);
  std::size_t size = std::min({Unsent(), segmentSize_, out_.LargestPayload()});
  if (size > room) {
    // While something is in flight, its ACK may still widen the window.
    if (room == 0 || next_ > acknowledged_) return false;
    size = room;
  }
  if (bytesInFlight_ + size > most) return false;
  size = shifted(size);
  const bool ends = closes_ && next_ + size == buffer_.End();
  const std::uint64_t end = next_ + size + ends;
  sent_.Push(
      {.Begin = next_, .End = end, .IsResent = next_ < highest_, .EndsAlone = !repeats_ && end != highest_});
  next_ = end;
  highest_ = std::max(highest_, next_);
  depart(sent_.End() - 1, now);
  return true;
}

void Sender::forgetSent() {
  sent_.Clear();
  inFlight_ = lost_ = {};
  bytesInFlight_ = 0;
}

void Sender::Clear() {
  forgetSent();
  buffer_.Clear();
}

}  // namespace net::netstack
