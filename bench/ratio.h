// Speed as a ratio within one run, so that it holds on any machine:
//
//   return bench::AtMost(1.5, [&] { return build(); }, [&] { return bareCalls(); }) ? 0 : 1;
//
// Both run in turn. The fastest run of each counts, as it was disturbed least. They return something, so that
// the compiler can't leave their work out.
#pragma once

#include <algorithm>
#include <chrono>

#include <fmt/format.h>

namespace bench {

inline constexpr int rounds = 15;

template <class Work>
double Milliseconds(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  [[maybe_unused]] const volatile auto kept = work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

template <class Subject, class Yardstick>
bool AtMost(double limit, const Subject& subject, const Yardstick& yardstick) {
  double measured = Milliseconds(subject);
  double bare = Milliseconds(yardstick);
  for (int round = 1; round < rounds; ++round) {
    measured = std::min(measured, Milliseconds(subject));
    bare = std::min(bare, Milliseconds(yardstick));
  }
  const bool holds = measured <= limit * bare;
  fmt::print("{:.2f} times (at most {}): {:.1f} ms against {:.1f} ms{}\n", measured / bare, limit, measured,
             bare, holds ? "" : "  TOO SLOW");
  return holds;
}

}  // namespace bench
