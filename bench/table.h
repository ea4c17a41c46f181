// Speed as a ratio within one run, so that it holds on any machine. Each figure is a row of the table that
// bench/run prints:
//
//   return bench::AtMost("a build, beside bare calls", 1.5, build, bareCalls) ? 0 : 1;
#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <future>

#include <fmt/format.h>

#include "base/result.h"

namespace bench {

// Returns the value, or ends the program with the error.
template <class T>
T Check(Result<T> result) {
  if (result) return std::move(result).Take();
  fmt::print(stderr, "{}\n", result.error().Text);
  std::exit(2);
}

enum class Bound { Most, Least };

// Prints a figure with its limit, and returns whether it holds.
inline bool Row(std::string_view what, double figure, Bound bound, double limit,
                std::string_view remark = "") {
  const bool holds = bound == Bound::Most ? figure <= limit : figure >= limit;
  fmt::print("{:<70} {:>7.2f}  {:<8} {:<4} {:<6} {}\n", what, figure,
             bound == Bound::Most ? "at most" : "at least", limit, holds ? "" : "MISSED", remark);
  return holds;
}

template <class Work>
double Milliseconds(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  [[maybe_unused]] const volatile auto kept = work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// Runs `subject` and `yardstick` alternately and returns the milliseconds of their fastest runs, which were
// disturbed least. They must return a value, so that the compiler can't optimize their work away.
template <class Subject, class Yardstick>
std::pair<double, double> Fastest(const Subject& subject, const Yardstick& yardstick) {
  constexpr int rounds = 15;
  double measured = Milliseconds(subject);
  double bare = Milliseconds(yardstick);
  for (int round = 1; round < rounds; ++round) {
    measured = std::min(measured, Milliseconds(subject));
    bare = std::min(bare, Milliseconds(yardstick));
  }
  return {measured, bare};
}

// Compares how long they take.
template <class Subject, class Yardstick>
bool AtMost(std::string_view what, double limit, const Subject& subject, const Yardstick& yardstick) {
  const auto [measured, bare] = Fastest(subject, yardstick);
  return Row(what, measured / bare, Bound::Most, limit,
             fmt::format("{:.1f} ms against {:.1f}", measured, bare));
}

// Compares how fast they are.
template <class Subject, class Yardstick>
bool AtLeast(std::string_view what, double limit, const Subject& subject, const Yardstick& yardstick) {
  const auto [measured, bare] = Fastest(subject, yardstick);
  return Row(what, bare / measured, Bound::Least, limit,
             fmt::format("{:.1f} ms against {:.1f}", measured, bare));
}

// The time of `subject` beside that of `yardstick`, for work on several threads. It depends on where the
// system puts them: the fastest run of many is one that had luck, and says nothing about the next. So each
// run is compared with its neighbour, and the median counts.
struct Usual {
  template <class Subject, class Yardstick>
  Usual(const Subject& subject, const Yardstick& yardstick) {
    for (double& ratio : Ratios) {
      const double measured = Milliseconds(subject);
      ratio = measured / Milliseconds(yardstick);
    }
    std::ranges::sort(Ratios);
  }

  double Ratio() const { return Ratios[Ratios.size() / 2]; }

  std::array<double, 15> Ratios;
};

// Like AtMost, for work on several threads.
template <class Subject, class Yardstick>
bool UsuallyAtMost(std::string_view what, double limit, const Subject& subject, const Yardstick& yardstick) {
  const Usual usual(subject, yardstick);
  return Row(what, usual.Ratio(), Bound::Most, limit,
             fmt::format("{:.2f} to {:.2f} by run", usual.Ratios.front(), usual.Ratios.back()));
}

// Like AtLeast, for work on several threads.
template <class Subject, class Yardstick>
bool UsuallyAtLeast(std::string_view what, double limit, const Subject& subject, const Yardstick& yardstick) {
  const Usual usual(subject, yardstick);
  return Row(what, 1 / usual.Ratio(), Bound::Least, limit,
             fmt::format("{:.2f} to {:.2f} by run", 1 / usual.Ratios.back(), 1 / usual.Ratios.front()));
}

// Measures on a new thread, as the panel works: malloc treats the main thread's heap differently.
inline int OnAWorker(int (*measure)()) { return std::async(std::launch::async, measure).get(); }

}  // namespace bench
