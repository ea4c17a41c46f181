#include "net/netstack/tcp/sender.h"

#include <lwip/priv/tcp_priv.h>

namespace net::netstack {
namespace {

using namespace std::chrono_literals;

constexpr int reorderingTolerance = 3;  // segments
constexpr int mostProbes = 3;
constexpr Moment::duration probeMargin = 10ms;
constexpr Moment::duration longestAckDelay = 200ms;
constexpr Moment::duration longestHandshake = 400ms;
constexpr Moment::duration longestTimeout = 10s;  // before it is doubled for each repetition

}  // namespace

void Sender::Start(Moment::duration handshake) {
  // A longer handshake has probably lost a segment. Either way the first segment of data is measured afresh.
  measure(std::min(handshake, longestHandshake));
  isMeasured_ = false;
  highestEnd_ = block_->snd_nxt;
  block_->nrtx = 0;
  block_->rto = block_->sv;
}

std::size_t Sender::Window() const { return cubic_.Window() * block_->mss; }

// Records the segments that lwIP has sent since the last call.
void Sender::track(Moment now) {
  if (!Precedes(block_->lastack, newestEnd_)) newest_ = nullptr;
  for (tcp_seg* segment = newest_ ? newest_->next : block_->unacked; segment; segment = segment->next) {
    const std::uint32_t begin = lwip_ntohl(segment->tcphdr->seqno);
    const std::uint32_t size = TCP_TCPLEN(segment);
    newest_ = segment;
    newestEnd_ = begin + size;
    flying_.push_back({segment, newestEnd_, size, now, ++transmissions_, Precedes(begin, highestEnd_)});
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
  if (recoveringUntil_ && !Precedes(block_->lastack, *recoveringUntil_)) recoveringUntil_.reset();

  if (arrived > 0) {
    arrivedAt_ = now;
    probes_ = duplicateAcks_ = 0;
    if (block_->unacked) block_->rtime = 0;
    if (fillsWindow_ && !recoveringUntil_) cubic_.Grow(static_cast<double>(arrived) / block_->mss, now);
  } else if (!(block_->flags & TF_SACK) && block_->dupacks > 0 && segment.Payload.empty()) {
    if (++duplicateAcks_ == reorderingTolerance) beginRecovery(bySequence_.begin()->second, now);
  }
}

// Removes the segments that lie wholly in the range, and returns their size.
std::size_t Sender::arrive(std::uint32_t begin, std::uint32_t end, Moment now) {
  std::size_t bytes = 0;
  std::optional<Moment::duration> sample;
  auto entry = bySequence_.lower_bound(begin);
  for (; entry != bySequence_.end() && !Precedes(end, entry->second->End); entry = bySequence_.erase(entry)) {
    const Sent& sent = *entry->second;
    // An acknowledgement that comes too soon after a retransmission is meant for the original.
    if (!sent.IsResent || now - sent.At >= shortestTrip_)
      latestArrived_ = std::max(latestArrived_, sent.Order);
    if (!sent.IsResent) sample = now - sent.At;
    if (!sent.IsLost) flyingBytes_ -= sent.Size;
    bytes += sent.Size;
    (sent.IsLost ? lost_ : flying_).erase(entry->second);
  }
  if (sample) measure(*sample);
  return bytes;
}

// As in RFC 6298. lwIP takes its timeout from the sum of `sa` and `sv`, in ticks.
void Sender::measure(Moment::duration sample) {
  if (!std::exchange(isMeasured_, true)) {
    roundTrip_ = shortestTrip_ = sample;
    deviation_ = sample / 2;
  }
  shortestTrip_ = std::min(shortestTrip_, sample);
  deviation_ += (std::chrono::abs(sample - roundTrip_) - deviation_) / 4;
  roundTrip_ += (sample - roundTrip_) / 8;
  const auto timeout = std::min(roundTrip_ + std::max(4 * deviation_, longestAckDelay), longestTimeout);
  block_->sa = 0;
  block_->sv = timeout / ControlBlock::TickLength + 2;  // the first tick may come at once
}

Moment Sender::lossDeadline(const Sent& sent) const {
  if (sent.Order > latestArrived_) return Moment::max();
  if (sent.Order + reorderingTolerance <= latestArrived_) return sent.At;
  return sent.At + roundTrip_ + roundTrip_ / 4 + 1ms;
}

Moment Sender::probeDeadline() const {
  if (flying_.empty() || probes_ == mostProbes || !fitsPeerWindow(flying_.back())) return Moment::max();
  const bool mayBeDelayed = flying_.size() == 1 && !recoveringUntil_;
  const auto wait = (2 * roundTrip_ + (mayBeDelayed ? longestAckDelay : probeMargin)) * (1 << probes_);
  return std::max(flying_.back().At, arrivedAt_) + wait;
}

Moment Sender::Deadline() const {
  return flying_.empty() ? Moment::max() : std::min(lossDeadline(flying_.front()), probeDeadline());
}

void Sender::detectLosses(Moment now) {
  while (!flying_.empty() && lossDeadline(flying_.front()) <= now) {
    flying_.front().IsLost = true;
    flyingBytes_ -= flying_.front().Size;
    lost_.splice(lost_.end(), flying_, flying_.begin());
    // A lost retransmission reduces the window again. Otherwise a peer could have the whole window resent for
    // each ACK that it sends.
    if (!recoveringUntil_) beginRecovery(std::prev(lost_.end()), now);
    else if (lost_.back().IsResent && lost_.back().Order > reducedAt_) reduceWindow();
  }
}

// The first retransmission doesn't wait until the reduced window has room.
void Sender::beginRecovery(Position firstLost, Moment now) {
  if (!recoveringUntil_) {
    reduceWindow();
    recoveringUntil_ = block_->snd_nxt;
  }
  if (fitsPeerWindow(*firstLost)) resend(firstLost, now);
}

void Sender::reduceWindow() {
  cubic_.Reduce();
  reducedAt_ = transmissions_;
}

void Sender::resend(Position sent, Moment now) {
  flying_.splice(flying_.end(), sent->IsLost ? lost_ : flying_, sent);
  if (std::exchange(sent->IsLost, false)) flyingBytes_ += sent->Size;
  sent->At = now;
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
  const std::size_t window = Window();
  while (!lost_.empty() && flyingBytes_ < window && fitsPeerWindow(lost_.front())) resend(lost_.begin(), now);
  block_.Output(window - std::min(window, flyingBytes_), newest_);
  track(now);
  fillsWindow_ = 2 * flyingBytes_ >= window;
}

void Sender::OnTimeout() {
  Clear();
  cubic_.Collapse();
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
