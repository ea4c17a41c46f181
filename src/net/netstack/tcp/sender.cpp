#include "net/netstack/tcp/sender.h"

#include <lwip/priv/tcp_priv.h>

namespace net::netstack {
namespace {

using namespace std::chrono_literals;

constexpr int overtakingSegments = 3;  // show a loss while none has been late
constexpr Moment::duration longestTolerance = 100ms;  // or a round trip
constexpr int mostProbes = 3;
constexpr Moment::duration probeMargin = 10ms;
constexpr Moment::duration longestAckDelay = 200ms;
constexpr Moment::duration longestHandshake = 400ms;
constexpr Moment::duration longestTimeout = 10s;  // before it is doubled for each repetition

}  // namespace

void Sender::Start(Moment::duration handshake) {
  // A longer handshake has probably lost a segment. Either way the first segment of data is measured afresh.
  const Moment::duration trip = std::min(handshake, longestHandshake);
  bbr_.Start(block_->mss, trip);
  measure(trip, {});
  isMeasured_ = false;
  highestEnd_ = block_->snd_nxt;
  block_->nrtx = 0;
  block_->rto = block_->sv;
}

// Records the segments that lwIP has sent since the last call.
void Sender::track(Moment now) {
  if (!Precedes(block_->lastack, newestEnd_)) newest_ = nullptr;
  for (tcp_seg* segment = newest_ ? newest_->next : block_->unacked; segment; segment = segment->next) {
    const std::uint32_t begin = lwip_ntohl(segment->tcphdr->seqno);
    const std::uint32_t size = TCP_TCPLEN(segment);
    newest_ = segment;
    newestEnd_ = begin + size;
    flying_.push_back({segment, newestEnd_, size, bbr_.Depart(size, flyingBytes_, now), ++transmissions_,
                       Precedes(begin, highestEnd_)});
    bySequence_.emplace_hint(bySequence_.end(), begin, std::prev(flying_.end()));
    flyingBytes_ += size;
    if (Precedes(highestEnd_, newestEnd_)) highestEnd_ = newestEnd_;
  }
}

void Sender::Input(const Segment& segment, Moment now) {
  track(now);
  if (bySequence_.empty()) return;
  std::size_t arrived = arrive(bySequence_.begin()->first, block_->lastack, now);
  for (const SackBlock& sack : segment.SackBlocks()) {
    const bool isValid = sack.Begin - block_->lastack < sack.End - block_->lastack &&
                         sack.End - block_->lastack <= block_->snd_nxt - block_->lastack;
    if (isValid) arrived += arrive(sack.Begin, sack.End, now);
  }
  if (segment.ReportsDuplicate()) tolerateMore(now);
  if (recoveringUntil_ && !Precedes(block_->lastack, *recoveringUntil_)) recoveringUntil_.reset();

  if (arrived > 0) {
    arrivedAt_ = now;
    probes_ = duplicateAcks_ = 0;
    if (block_->unacked) block_->rtime = 0;
    bbr_.Update(flyingBytes_, now);
  } else if (!(block_->flags & TF_SACK) && block_->dupacks > 0 && segment.Payload.empty()) {
    if (++duplicateAcks_ == overtakingSegments) beginRecovery(bySequence_.begin()->second, now);
  }
}

// Removes the segments that lie wholly in the range, and returns their size.
std::size_t Sender::arrive(std::uint32_t begin, std::uint32_t end, Moment now) {
  std::size_t bytes = 0;
  std::optional<Moment::duration> sample;
  auto entry = bySequence_.lower_bound(begin);
  for (; entry != bySequence_.end() && !Precedes(end, entry->second->End); entry = bySequence_.erase(entry)) {
    const Sent& sent = *entry->second;
    noteArrival(sent, now);
    if (!sent.IsResent) sample = now - sent.Departure.At;
    if (!sent.IsLost) flyingBytes_ -= sent.Size;
    bytes += sent.Size;
    (sent.IsLost ? lost_ : flying_).erase(entry->second);
  }
  if (sample) measure(*sample, now);
  return bytes;
}

void Sender::noteArrival(const Sent& sent, Moment now) {
  bbr_.Arrive(sent.Departure, sent.Size, now);
  const Moment::duration trip = now - sent.Departure.At;
  // An acknowledgement that comes too soon after a retransmission is meant for the original.
  const bool isOriginal = sent.IsResent && trip < bbr_.ShortestTrip();
  if (sent.IsLost || isOriginal) tolerateMore(now);
  if (isOriginal || sent.Order <= latestArrived_) return;
  latestArrived_ = sent.Order;
  latestIsResent_ = sent.IsResent;
  latestTrip_ = trip;
}

// A segment was thought lost and has arrived after all.
void Sender::tolerateMore(Moment now) {
  if (now - toleratedMoreAt_ < roundTrip_) return;
  toleratedMoreAt_ = now;
  tolerance_ = std::clamp(2 * tolerance_, roundTrip_ / 4 + 1ms, std::max(roundTrip_, longestTolerance));
}

// As in RFC 6298. lwIP takes its timeout from the sum of `sa` and `sv`, in ticks.
void Sender::measure(Moment::duration sample, Moment now) {
  if (!std::exchange(isMeasured_, true)) {
    roundTrip_ = sample;
    deviation_ = sample / 2;
  }
  bbr_.Measure(sample, now);
  deviation_ += (std::chrono::abs(sample - roundTrip_) - deviation_) / 4;
  roundTrip_ += (sample - roundTrip_) / 8;
  const auto timeout = std::min(roundTrip_ + std::max(4 * deviation_, longestAckDelay), longestTimeout);
  block_->sa = 0;
  block_->sv = timeout / ControlBlock::TickLength + 2;  // the first tick may come at once
}

Moment Sender::lossDeadline(const Sent& sent) const {
  if (sent.Order > latestArrived_) return Moment::max();
  const bool isOvertaken = sent.Order + overtakingSegments <= latestArrived_;
  if (isOvertaken && tolerance_ == 0s && !latestIsResent_) return sent.Departure.At;
  return sent.Departure.At + std::max(latestTrip_, roundTrip_) + std::max(tolerance_, roundTrip_ / 4 + 1ms);
}

Moment Sender::probeDeadline() const {
  if (flying_.empty() || probes_ == mostProbes || !fitsPeerWindow(flying_.back())) return Moment::max();
  const bool mayBeDelayed = flying_.size() == 1 && !recoveringUntil_;
  const auto wait = (2 * roundTrip_ + (mayBeDelayed ? longestAckDelay : probeMargin)) * (1 << probes_);
  return std::max(flying_.back().Departure.At, arrivedAt_) + wait;
}

Moment Sender::Deadline() const {
  const Moment paced = waitsForPace_ ? bbr_.NextAt() : Moment::max();
  return flying_.empty() ? paced : std::min({paced, lossDeadline(flying_.front()), probeDeadline()});
}

void Sender::detectLosses(Moment now) {
  while (!flying_.empty() && lossDeadline(flying_.front()) <= now) {
    flying_.front().IsLost = true;
    flyingBytes_ -= flying_.front().Size;
    bbr_.Lose(flying_.front().Size);
    lost_.splice(lost_.end(), flying_, flying_.begin());
    if (!recoveringUntil_) beginRecovery(std::prev(lost_.end()), now);
  }
}

// The first retransmission doesn't wait until the window has room.
void Sender::beginRecovery(Position firstLost, Moment now) {
  recoveringUntil_ = block_->snd_nxt;
  tolerance_ -= tolerance_ / 16;
  if (fitsPeerWindow(*firstLost)) resend(firstLost, now);
}

void Sender::resend(Position sent, Moment now) {
  flying_.splice(flying_.end(), sent->IsLost ? lost_ : flying_, sent);
  sent->Departure = bbr_.Depart(sent->Size, flyingBytes_, now);
  if (std::exchange(sent->IsLost, false)) flyingBytes_ += sent->Size;
  sent->Order = ++transmissions_;
  sent->IsResent = true;
  block_.Resend(*sent->Segment);
}

bool Sender::fitsPeerWindow(const Sent& sent) const {
  return !Precedes(block_->lastack + block_->snd_wnd, sent.End - sent.Size + sent.Segment->len);
}

void Sender::Output(Moment now) {
  track(now);
  detectLosses(now);
  if (probeDeadline() <= now) {
    ++probes_;
    resend(std::prev(flying_.end()), now);
  }
  if (!waitsForPace_) bbr_.Rest(now);
  while (bbr_.NextAt() <= now && sendBurst(now)) {
  }
  block_.Output(0, newest_);  // for a pending ACK
  const bool hasMore = !lost_.empty() || block_.Unsent() > 0;
  const bool hasRoom = flyingBytes_ < Window();
  waitsForPace_ = hasMore && hasRoom && bbr_.NextAt() > now;
  if (!hasMore && hasRoom) bbr_.NoteSpare(flyingBytes_);
}

// Returns whether anything was sent.
bool Sender::sendBurst(Moment now) {
  const std::uint64_t before = transmissions_;
  const std::size_t most = std::min(Window(), flyingBytes_ + bbr_.Burst());
  while (!lost_.empty() && flyingBytes_ < most && fitsPeerWindow(lost_.front())) resend(lost_.begin(), now);
  block_.Output(most - std::min(most, flyingBytes_), newest_);
  track(now);
  return transmissions_ != before;
}

void Sender::OnTimeout() {
  Clear();
  bbr_.Collapse();
  recoveringUntil_.reset();
  probes_ = mostProbes;
}

void Sender::Clear() {
  bySequence_.clear();
  flying_.clear();
  lost_.clear();
  flyingBytes_ = 0;
  newest_ = nullptr;
}

}  // namespace net::netstack
