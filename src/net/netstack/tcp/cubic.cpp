#include "net/netstack/tcp/cubic.h"

#include <cmath>

namespace net::netstack {
namespace {

constexpr double steepness = 0.4;
constexpr double keptAtLoss = 0.7;
constexpr double smallestWindow = 2;
constexpr double renoGrowth = 3 * (1 - keptAtLoss) / (1 + keptAtLoss);  // segments in a round trip

// In seconds. Longer pauses are cut to this, so that idle time doesn't grow the window.
constexpr double longestPause = 0.25;

}  // namespace

void Cubic::Grow(double segments, Moment now) {
  const std::chrono::duration<double> pause = now - std::exchange(grownAt_, now);
  if (window_ < threshold_) {
    window_ = std::min(window_ + segments, threshold_);
    return;
  }
  elapsed_ += std::min(pause.count(), longestPause);
  const double backAtPeak = std::cbrt(peak_ * (1 - keptAtLoss) / steepness);
  const double target = steepness * std::pow(elapsed_ - backAtPeak, 3) + peak_;
  window_ += segments * std::clamp(target - window_, renoGrowth, window_ / 2) / window_;
}

void Cubic::Reduce() {
  peak_ = window_;
  elapsed_ = 0;
  window_ = threshold_ = std::max(window_ * keptAtLoss, smallestWindow);
}

void Cubic::Collapse() {
  if (window_ > 1) Reduce();
  window_ = 1;
}

}  // namespace net::netstack
