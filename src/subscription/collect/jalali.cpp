#include "subscription/collect/jalali.h"

namespace subscription {
namespace {

using namespace std::chrono;

constexpr int yearsOfCycle = 33;
constexpr int daysOfCycle = yearsOfCycle * 365 + 8;

// The first day of a cycle.
constexpr int anchorYear = 1386;
constexpr sys_days anchor = 2007y / March / 21;

int daysOfYear(int yearInCycle) {
  constexpr int leapYears[] = {1, 5, 9, 13, 17, 22, 26, 30};
  return std::ranges::binary_search(leapYears, yearInCycle) ? 366 : 365;
}

}  // namespace

JalaliDate GregorianToJalali(year_month_day date) {
  int day = static_cast<int>((sys_days(date) - anchor).count());
  const int cycles = day / daysOfCycle - (day % daysOfCycle < 0);
  day -= cycles * daysOfCycle;

  int year = 0;
  while (day >= daysOfYear(year)) day -= daysOfYear(year++);
  year += anchorYear + cycles * yearsOfCycle;

  // Six months of 31 days are followed by months of 30.
  constexpr int firstHalf = 6 * 31;
  if (day < firstHalf) return {year, day / 31 + 1, day % 31 + 1};
  return {year, (day - firstHalf) / 30 + 7, (day - firstHalf) % 30 + 1};
}

}  // namespace subscription
