/*
 * Turns text such as "1h30m" into milliseconds and back. Parsing takes pairs of number and unit
 * from the front and adds them up as a double, which is rounded once at the end, so fractions of a
 * millisecond aren't lost pair by pair.
 */
#include "base/time/duration.h"

#include <cmath>

#include "base/text/text.h"

using std::chrono::milliseconds;

namespace {

// 0 for an unknown unit.
double millisecondsIn(std::string_view unit) {
  if (unit == "h") return 3'600'000;
  if (unit == "m") return 60'000;
  if (unit == "s") return 1000;
  if (unit == "ms") return 1;
  if (unit == "us" || unit == "µs") return 1e-3;
  if (unit == "ns") return 1e-6;
  return 0;
}

}  // namespace

Result<milliseconds> ParseDuration(std::string_view text) {
  constexpr double longest = 9e15;
  std::string_view rest = text;
  const bool negative = rest.starts_with('-');
  if (negative || rest.starts_with('+')) rest.remove_prefix(1);
  // The loop below demands a unit after each number, so a bare zero, signed or not, is accepted
  // here.
  if (rest == "0") return milliseconds(0);
  double total = 0;
  // Runs at least once, so empty text or a lone sign fails for want of a unit.
  do {
    const std::size_t digits = std::min(rest.find_first_not_of("0123456789."), rest.size());
    const auto number = ParseNumber<double>(rest.substr(0, digits));
    if (!number) return Fail("invalid duration {}", Quoted(text));
    rest.remove_prefix(digits);
    // The unit reaches up to the next digit or point. In "1h 30m" it is "h " with the blank, which
    // is unknown.
    const std::size_t letters = std::min(rest.find_first_of("0123456789."), rest.size());
    const double unit = millisecondsIn(rest.substr(0, letters));
    if (unit == 0) return Fail("missing or unknown unit in duration {}", Quoted(text));
    rest.remove_prefix(letters);
    total += *number * unit;
  } while (!rest.empty());
  // Keeps llround within 64 bits, and also catches a sum that became infinite.
  if (total > longest) return Fail("invalid duration {}", Quoted(text));
  return milliseconds(std::llround(negative ? -total : total));
}

std::string FormatDuration(milliseconds time) {
  const std::int64_t total = std::abs(time.count());
  const std::string sign = time.count() < 0 ? "-" : "";
  if (total == 0) return "0s";
  if (total < 1000) return fmt::format("{}{}ms", sign, total);
  // 90'500 ms leave 30'500 here, so the result is "1m30.5s".
  const std::string seconds = fmt::format("{}s", static_cast<double>(total % 60'000) / 1000);
  if (total < 60'000) return sign + seconds;
  const std::int64_t minutes = total / 60'000;
  if (minutes < 60) return fmt::format("{}{}m{}", sign, minutes, seconds);
  return fmt::format("{}{}h{}m{}", sign, minutes / 60, minutes % 60, seconds);
}
