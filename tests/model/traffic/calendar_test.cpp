#include "model/traffic/calendar.h"

#include <gtest/gtest.h>

namespace {

TEST(CalendarTest, AnEndKeepsItsTimeOfDayWhenTheClocksChange) {
  const TimeZone berlin = TimeZone::Load("Europe/Berlin").value();
  const Calendar calendar(berlin);
  const UnixMs march = berlin.Moment({2026, 3, 15, 23, 59, 59}) + 7;
  const UnixMs april = berlin.Moment({2026, 4, 14, 23, 59, 59}) + 7;
  EXPECT_EQ(calendar.DaysAfter(march, 30), april);
  EXPECT_EQ(calendar.DaysAfter(april, -30), march);
  EXPECT_EQ(calendar.DaysAfter(march, 0), march);
}

}  // namespace
