#include "net/netstack/tcp/bbr.h"

#include <algorithm>

namespace net::netstack {
namespace {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;

constexpr std::size_t firstWindow = 10;  // segments
constexpr std::size_t smallestWindow = 4;
constexpr double startupGain = 2.885;  // the least that doubles the rate in each round trip
constexpr double windowGain = 2;
constexpr double cruiseGains[] = {1.25, 0.75, 1, 1, 1, 1, 1, 1};  // looks for more, then drains the queue
constexpr double margin = 0.99;  // keeps the queue from growing by errors of measurement

constexpr double muchGrowth = 1.25;
constexpr int roundsUntilFull = 3;
constexpr int overflow = 5;  // one lost for so many that arrive

constexpr auto burstTime = 1ms;
constexpr double longestBurst = 64 << 10;  // unless it would take less than the shortest time
constexpr auto shortestBurstTime = 250us;  // each costs a wake-up
constexpr Seconds heldBack = 10ms;  // radio links keep ACKs for so long and deliver them together

constexpr auto tripsLast = 10s;
constexpr auto quietTime = 200ms;

}  // namespace

void Bbr::Start(std::size_t segmentSize, Moment::duration trip) {
  segment_ = segmentSize;
  window_ = firstWindow * segmentSize;
  shortestTrip_ = trip;
  pace_ = startupGain * static_cast<double>(window_) / Seconds(std::max<Moment::duration>(trip, 1ms)).count();
}

void Bbr::Restart(Moment now) {
  window_ = segment_;
  nextAt_ = now;
  phase_ = Phase::Startup;
  rates_ = {};
  fullRate_ = 0;
  steadyRounds_ = 0;
  shortestAt_ = {};
}

Bbr::Departure Bbr::Depart(std::size_t size, std::size_t flying, Moment now) {
  if (flying == 0) deliveredAt_ = deliveredSentAt_ = now;
  nextAt_ += std::chrono::duration_cast<Moment::duration>(Seconds(static_cast<double>(size) / pace_));
  return {now, delivered_, deliveredAt_, deliveredSentAt_, delivered_ <= spareUntil_};
}

void Bbr::Arrive(const Departure& sent, std::size_t size, Moment now) {
  delivered_ += size;
  deliveredAt_ = now;
  if (!latest_ || latest_->At <= sent.At) latest_ = sent;
}

void Bbr::Update(std::size_t flying, Moment now) {
  if (!latest_) return;
  const Departure sent = *std::exchange(latest_, std::nullopt);
  deliveredSentAt_ = sent.At;
  const bool isNewRound = sent.Delivered >= roundEnd_;
  const bool isMeasured = addRate(sent, isNewRound, now);
  if (isNewRound) {
    const std::size_t arrived = delivered_ - std::exchange(roundEnd_, delivered_);
    const std::size_t lost = std::exchange(lostInRound_, 0);
    if (isMeasured && !sent.IsSpare) noticeFullPath(arrived, lost);
  }
  choosePhase(flying, now);
  const double pace = margin * gain() * rate();
  if (phase_ != Phase::Startup || pace > pace_) pace_ = std::max(pace, 1.0);
  resize(delivered_ - std::exchange(updated_, delivered_));
}

// The rate is that of the slower end, as either may bunch segments together.
bool Bbr::addRate(const Departure& sent, bool isNewRound, Moment now) {
  const Moment::duration time = std::max(sent.At - sent.DeliveredSentAt, now - sent.DeliveredAt);
  if (time < shortestTrip_ || time <= 0s) return false;
  const double measured = static_cast<double>(delivered_ - sent.Delivered) / Seconds(time).count();
  if (sent.IsSpare && measured < rate()) return false;
  if (isNewRound) rates_[round_ = (round_ + 1) % rates_.size()] = 0;
  rates_[round_] = std::max(rates_[round_], measured);
  return true;
}

// The path is full when its rate no longer grows. If many losses show that its queue is, too, one round
// tells.
void Bbr::noticeFullPath(std::size_t arrived, std::size_t lost) {
  if (phase_ != Phase::Startup) return;
  if (rate() >= muchGrowth * fullRate_) {
    fullRate_ = rate();
    steadyRounds_ = 0;
  } else if (++steadyRounds_ == roundsUntilFull || lost > arrived / overflow) {
    phase_ = Phase::Drain;
  }
}

void Bbr::choosePhase(std::size_t flying, Moment now) {
  if (phase_ == Phase::Startup) return;
  const bool isDrained = flying <= needed(1);
  if (phase_ == Phase::Drain) {
    if (!isDrained) return;
    phase_ = Phase::Cruise;
    step_ = std::size(cruiseGains) - 1;
  }
  const bool isOver = now - stepAt_ > shortestTrip_;
  const bool ends = gain() > 1   ? isOver && (hasLost_ || flying >= needed(gain()))
                    : gain() < 1 ? isOver || isDrained
                                 : isOver;
  if (!ends) return;
  step_ = (step_ + 1) % std::size(cruiseGains);
  stepAt_ = now;
  hasLost_ = false;
}

void Bbr::Measure(Moment::duration trip, Moment now) {
  const bool isOutdated = now - shortestAt_ > tripsLast;
  if (trip > shortestTrip_ && !isOutdated) return;
  if (trip > shortestTrip_ && shortestAt_ != Moment()) quietUntil_ = now + trip + quietTime;
  shortestTrip_ = trip;
  shortestAt_ = now;
}

// What is lost is no longer under way. The window shrinks by as much, so that losses make no room to send.
void Bbr::Lose(std::size_t size) {
  window_ = std::max(window_ - std::min(window_, size), segment_);
  hasLost_ = true;
  lostInRound_ += size;
}

void Bbr::resize(std::size_t arrived) {
  window_ += arrived;
  if (phase_ == Phase::Startup) return;
  const std::size_t held = static_cast<std::size_t>(rate() * heldBack.count());
  window_ = std::min(window_, needed(windowGain) + held);
}

double Bbr::gain() const {
  if (phase_ == Phase::Cruise) return cruiseGains[step_];
  return phase_ == Phase::Startup ? startupGain : 1 / startupGain;
}

// What must be under way to send at this multiple of the path's rate.
std::size_t Bbr::needed(double gain) const {
  const double filled = gain * rate() * Seconds(shortestTrip_).count();
  return std::max(static_cast<std::size_t>(filled) + 3 * Burst(), smallestWindow * segment_);
}

std::size_t Bbr::Window() const {
  if (deliveredAt_ >= quietUntil_) return window_;
  return std::min(window_, std::max(needed(0.5), smallestWindow * segment_));
}

std::size_t Bbr::Burst() const {
  const double most = std::max(longestBurst, pace_ * Seconds(shortestBurstTime).count());
  const double size = std::min(pace_ * Seconds(burstTime).count(), most);
  return std::max(static_cast<std::size_t>(size), 2 * segment_);
}

}  // namespace net::netstack
