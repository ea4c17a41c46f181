#include "net/netstack/tcp/bbr.h"

#include <algorithm>

namespace net::netstack {
namespace {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;

constexpr std::size_t initialWindow = 10;  // segments
constexpr std::size_t smallestWindow = 4;
constexpr double startupGain = 2.885;  // the least that doubles the rate in each round
constexpr double congestionWindowGain = 2;
constexpr double pacingGainCycle[] = {1.25, 0.75, 1, 1, 1, 1, 1, 1};  // looks for more, then drains the queue
constexpr double pacingMargin = 0.99;  // keeps the queue from growing by errors of measurement

constexpr double muchGrowth = 1.25;
constexpr int roundsUntilFull = 3;
constexpr int overflow = 5;  // one lost for so many that arrive

constexpr auto quantumTime = 1ms;
constexpr double largestQuantum = 64 << 10;  // unless it would take less than the shortest time
constexpr auto smallestQuantumTime = 250us;  // each costs a wake-up
constexpr Seconds heldBack = 10ms;  // radio links keep ACKs for so long and deliver them together

constexpr auto minRoundTripLasts = 10s;
constexpr auto probeRoundTripTime = 200ms;

}  // namespace

void Bbr::Start(std::size_t segmentSize, Moment::duration roundTrip) {
  segment_ = segmentSize;
  congestionWindow_ = initialWindow * segmentSize;
  minRoundTrip_ = roundTrip;
  pacingRate_ = startupGain * static_cast<double>(congestionWindow_) /
                Seconds(std::max<Moment::duration>(roundTrip, 1ms)).count();
}

void Bbr::Restart(Moment now) {
  congestionWindow_ = segment_;
  nextSendAt_ = now;
  phase_ = Phase::Startup;
  bandwidths_ = {};
  fullBandwidth_ = 0;
  fullBandwidthRounds_ = 0;
  minRoundTripAt_ = {};
}

Bbr::SendState Bbr::NoteSent(std::size_t size, std::size_t inFlight, Moment now) {
  if (inFlight == 0) deliveredAt_ = firstSentAt_ = now;
  nextSendAt_ +=
      std::chrono::duration_cast<Moment::duration>(Seconds(static_cast<double>(size) / pacingRate_));
  return {now, delivered_, deliveredAt_, firstSentAt_, delivered_ <= applicationLimitedUntil_};
}

void Bbr::NoteDelivered(const SendState& sent, std::size_t size, Moment now) {
  delivered_ += size;
  deliveredAt_ = now;
  if (!latest_ || latest_->SentAt <= sent.SentAt) latest_ = sent;
}

void Bbr::Update(std::size_t inFlight, Moment now) {
  if (!latest_) return;
  const SendState sent = *std::exchange(latest_, std::nullopt);
  firstSentAt_ = sent.SentAt;
  const bool isNewRound = sent.Delivered >= nextRoundDelivered_;
  const bool isMeasured = addBandwidth(sent, isNewRound, now);
  if (isNewRound) {
    const std::size_t arrived = delivered_ - std::exchange(nextRoundDelivered_, delivered_);
    const std::size_t lost = std::exchange(lostInRound_, 0);
    if (isMeasured && !sent.IsApplicationLimited) checkFullPipe(arrived, lost);
  }
  choosePhase(inFlight, now);
  const double pacingRate = pacingMargin * pacingGain() * bandwidth();
  if (phase_ != Phase::Startup || pacingRate > pacingRate_) pacingRate_ = std::max(pacingRate, 1.0);
  resizeWindow(delivered_ - std::exchange(updated_, delivered_));
}

// The bandwidth is that of the slower end, as either may bunch segments together.
bool Bbr::addBandwidth(const SendState& sent, bool isNewRound, Moment now) {
  const Moment::duration time = std::max(sent.SentAt - sent.FirstSentAt, now - sent.DeliveredAt);
  if (time < minRoundTrip_ || time <= 0s) return false;
  const double measured = static_cast<double>(delivered_ - sent.Delivered) / Seconds(time).count();
  if (sent.IsApplicationLimited && measured < bandwidth()) return false;
  if (isNewRound) bandwidths_[round_ = (round_ + 1) % bandwidths_.size()] = 0;
  bandwidths_[round_] = std::max(bandwidths_[round_], measured);
  return true;
}

// The pipe is full when its bandwidth no longer grows. If many losses show that its queue is, too, one round
// tells.
void Bbr::checkFullPipe(std::size_t arrived, std::size_t lost) {
  if (phase_ != Phase::Startup) return;
  if (bandwidth() >= muchGrowth * fullBandwidth_) {
    fullBandwidth_ = bandwidth();
    fullBandwidthRounds_ = 0;
  } else if (++fullBandwidthRounds_ == roundsUntilFull || lost > arrived / overflow) {
    phase_ = Phase::Drain;
  }
}

void Bbr::choosePhase(std::size_t inFlight, Moment now) {
  if (phase_ == Phase::Startup) return;
  const bool isDrained = inFlight <= targetInFlight(1);
  if (phase_ == Phase::Drain) {
    if (!isDrained) return;
    phase_ = Phase::ProbeBandwidth;
    cycleIndex_ = std::size(pacingGainCycle) - 1;
  }
  const bool isOver = now - cycledAt_ > minRoundTrip_;
  const bool ends = pacingGain() > 1   ? isOver && (hasLost_ || inFlight >= targetInFlight(pacingGain()))
                    : pacingGain() < 1 ? isOver || isDrained
                                       : isOver;
  if (!ends) return;
  cycleIndex_ = (cycleIndex_ + 1) % std::size(pacingGainCycle);
  cycledAt_ = now;
  hasLost_ = false;
}

void Bbr::MeasureRoundTrip(Moment::duration roundTrip, Moment now) {
  const bool isOutdated = now - minRoundTripAt_ > minRoundTripLasts;
  if (roundTrip > minRoundTrip_ && !isOutdated) return;
  if (roundTrip > minRoundTrip_ && minRoundTripAt_ != Moment())
    probesRoundTripUntil_ = now + roundTrip + probeRoundTripTime;
  minRoundTrip_ = roundTrip;
  minRoundTripAt_ = now;
}

// What is lost is no longer in flight. The window shrinks by as much, so that losses make no room to send.
void Bbr::NoteLost(std::size_t size) {
  congestionWindow_ = std::max(congestionWindow_ - std::min(congestionWindow_, size), segment_);
  hasLost_ = true;
  lostInRound_ += size;
}

void Bbr::resizeWindow(std::size_t arrived) {
  congestionWindow_ += arrived;
  if (phase_ == Phase::Startup) return;
  const std::size_t held = static_cast<std::size_t>(bandwidth() * heldBack.count());
  congestionWindow_ = std::min(congestionWindow_, targetInFlight(congestionWindowGain) + held);
}

double Bbr::pacingGain() const {
  if (phase_ == Phase::ProbeBandwidth) return pacingGainCycle[cycleIndex_];
  return phase_ == Phase::Startup ? startupGain : 1 / startupGain;
}

// What must be in flight to send at this multiple of the path's bandwidth.
std::size_t Bbr::targetInFlight(double gain) const {
  const double filled = gain * bandwidth() * Seconds(minRoundTrip_).count();
  return std::max(static_cast<std::size_t>(filled) + 3 * SendQuantum(), smallestWindow * segment_);
}

std::size_t Bbr::CongestionWindow() const {
  if (deliveredAt_ >= probesRoundTripUntil_) return congestionWindow_;
  return std::min(congestionWindow_, std::max(targetInFlight(0.5), smallestWindow * segment_));
}

std::size_t Bbr::SendQuantum() const {
  const double most = std::max(largestQuantum, pacingRate_ * Seconds(smallestQuantumTime).count());
  const double size = std::min(pacingRate_ * Seconds(quantumTime).count(), most);
  return std::max(static_cast<std::size_t>(size), 2 * segment_);
}

}  // namespace net::netstack
