// The Iranian solar calendar.
#pragma once

#include <chrono>

namespace subscription {

struct JalaliDate {
  int Year = 0;
  int Month = 0;  // 1 to 12
  int Day = 0;
};

// Uses the arithmetic rule of eight leap years in 33.
JalaliDate GregorianToJalali(std::chrono::year_month_day date);

}  // namespace subscription
