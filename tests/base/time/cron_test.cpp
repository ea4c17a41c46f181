/*
 * Checks cron schedules and durations. Each schedule is parsed, asked for the first time after a
 * given wall clock time in Berlin, and compared as text. The refused texts mark the limits of the
 * fields and of @every.
 */
#include "base/time/cron.h"

#include <gtest/gtest.h>

#include "base/time/duration.h"

namespace {

using namespace std::chrono_literals;

TEST(CronTest, FindsTheNextTime) {
  const TimeZone zone = *TimeZone::Load("Europe/Berlin");
  const struct {
    const char* schedule;
    CivilTime after;
    const char* next;
  } cases[] = {
      {"30 8 * * *", {2024, 1, 31, 8, 30, 0}, "2024-02-01 08:30:00"},
      {"*/15 30 8 * * *", {2024, 1, 31, 8, 30, 15}, "2024-01-31 08:30:30"},
      {"0 9-17/4 * jan,JUL mon-fri", {2024, 1, 31, 17, 0, 0}, "2024-07-01 09:00:00"},
      {"50/4 * * * *", {2024, 1, 31, 0, 0, 0}, "2024-01-31 00:50:00"},
      {"0 0 13 * fri", {2024, 9, 6, 0, 0, 0}, "2024-09-13 00:00:00"},  // the 13th or a Friday
      {"0 0 13 * fri", {2024, 9, 13, 0, 0, 0}, "2024-09-20 00:00:00"},
      {"0 0 */2 * 0", {2024, 9, 1, 0, 0, 0}, "2024-09-03 00:00:00"},
      {"0 0 29 2 *", {2096, 3, 1, 0, 0, 0}, "2104-02-29 00:00:00"},
      {"@hourly", {2024, 12, 31, 23, 59, 59}, "2025-01-01 00:00:00"},
      {"@daily", {2024, 2, 28, 0, 0, 0}, "2024-02-29 00:00:00"},
      {"@weekly", {2024, 2, 28, 0, 0, 0}, "2024-03-03 00:00:00"},
      {"@monthly", {2024, 2, 1, 0, 0, 0}, "2024-03-01 00:00:00"},
      {"@yearly", {2024, 2, 1, 0, 0, 0}, "2025-01-01 00:00:00"},
      {"@every 1h30m", {2024, 2, 1, 0, 0, 7}, "2024-02-01 01:30:07"},
      // The clocks skip 02:00 to 03:00 on 2024-03-31 and show it twice on 2024-10-27.
      {"30 2 * * *", {2024, 3, 30, 2, 30, 0}, "2024-03-31 03:30:00"},
      {"30 2 * * *", {2024, 3, 31, 3, 30, 0}, "2024-04-01 02:30:00"},
      {"0 2,3 * * *", {2024, 3, 31, 3, 0, 0}, "2024-04-01 02:00:00"},
      {"30 2 * * *", {2024, 10, 27, 2, 30, 0}, "2024-10-28 02:30:00"},
      {"@hourly", {2024, 10, 27, 2, 0, 0}, "2024-10-27 02:00:00"},
  };
  for (const auto& [text, after, next] : cases) {
    const auto schedule = ParseSchedule(text);
    ASSERT_TRUE(schedule) << schedule.error().Text;
    const UnixMs start = zone.Moment(after);
    const UnixMs found = (*schedule)->Next(start, zone);
    EXPECT_EQ(FormatTime(found, zone), next) << text;
    // The text alone can't show progress when the clocks go back: after the first 02:00 the hourly
    // job is next due at the second 02:00, which reads the same.
    EXPECT_GT(found, start) << text;
  }
  // 30 February never comes, and 0 says so instead of a search without end.
  EXPECT_EQ((*ParseSchedule("0 0 30 2 *"))->Next(0, zone), 0);
}

TEST(CronTest, RefusesWhatItCannotRead) {
  // Weekdays end at 6, so 7 is no Sunday here. @every needs a unit and at least a second.
  for (const char* text :
       {"", "* * * *", "* * * * * * *", "60 * * * *", "* 24 * * *", "* * 0 * *", "* * * 13 *", "* * * * 7",
        "5-1 * * * *", "*/0 * * * *", "a * * * *", "1,,2 * * * *", "-1 * * * *", "@often", "@every",
        "@every 5", "@every 500ms", "@every -5m"})
    EXPECT_FALSE(ParseSchedule(text)) << text;
  EXPECT_EQ(ParseSchedule(" 1 2 3 ").error().Text,
            "cron schedule <1 2 3> is not valid: expected 5 or 6 fields, found 3");
}

TEST(DurationTest, IsReadAndWritten) {
  // "0" is the one number that needs no unit. Written out, smaller units are kept even when zero,
  // as in "2h0m0s".
  const struct {
    const char* text;
    std::chrono::milliseconds time;
    const char* written;
  } cases[] = {
      {"1h30m", 90min, "1h30m0s"}, {"90s", 90s, "1m30s"}, {"1.5s", 1500ms, "1.5s"}, {"250ms", 250ms, "250ms"},
      {"-10m", -10min, "-10m0s"},  {"0", 0ms, "0s"},      {"2h", 2h, "2h0m0s"},
  };
  for (const auto& [text, time, written] : cases) {
    const auto read = ParseDuration(text);
    ASSERT_TRUE(read) << read.error().Text;
    EXPECT_EQ(*read, time);
    EXPECT_EQ(FormatDuration(time), written);
  }
  // The long number of hours would overflow 64-bit milliseconds and must be refused, not wrapped.
  for (const char* text : {"", "5", "h", "5x", "1h5", "1..5s", "-", "99999999999999h", "1 h"})
    EXPECT_FALSE(ParseDuration(text)) << text;
}

}  // namespace
