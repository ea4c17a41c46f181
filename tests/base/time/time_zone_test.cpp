/*
 * Checks the conversion between moments in milliseconds and wall clocks, in both directions and
 * across changes of the clocks, then the RFC 3339 form and the names that Load accepts. An empty
 * name works as UTC.
 */
#include "base/time/time_zone.h"

#include <gtest/gtest.h>

namespace {

TEST(TimeZoneTest, TurnsMomentsIntoWallClocksAndBack) {
  // The two Berlin moments are 1 ms apart, on either side of the hour that is skipped.
  const struct {
    const char* zone;
    UnixMs moment;
    const char* text;
  } cases[] = {
      {"", 0, "1970-01-01 00:00:00"},
      {"Europe/Berlin", 1'711'846'799'999, "2024-03-31 01:59:59"},
      {"Europe/Berlin", 1'711'846'800'000, "2024-03-31 03:00:00"},
      {"Asia/Kolkata", -1, "1970-01-01 05:29:59"},
      {"America/New_York", 4'102'444'800'000, "2099-12-31 19:00:00"},
  };
  for (const auto& [name, moment, text] : cases) {
    const auto zone = TimeZone::Load(name);
    ASSERT_TRUE(zone) << zone.error().Text;
    EXPECT_EQ(FormatTime(moment, *zone), text);
    // Wall clocks have whole seconds, so the way back rounds down. The double remainder does this
    // below zero too: -1 leaves 999 and gives -1000.
    EXPECT_EQ(zone->Moment(zone->At(moment)), moment - (moment % 1000 + 1000) % 1000);
  }
  // Day 0 was a Thursday, which is 4 when Sunday is 0.
  EXPECT_EQ(TimeZone::Utc().At(0).Weekday, 4);
}

TEST(TimeZoneTest, CarriesOverAndSurvivesChangedClocks) {
  const TimeZone berlin = *TimeZone::Load("Europe/Berlin");
  // Fields out of range carry over: month 13, day 0 is the day before 1 January 2025. A time in
  // the skipped hour moves on by that hour.
  const struct {
    CivilTime time;
    const char* text;
  } cases[] = {
      {{.Year = 2024, .Month = 13, .Day = 0}, "2024-12-31 00:00:00"},
      {{.Year = 2024, .Month = 0, .Day = 1, .Hour = -1}, "2023-11-30 23:00:00"},
      {{.Year = 2024, .Month = 2, .Day = 30, .Minute = 90}, "2024-03-01 01:30:00"},
      {{.Year = 2024, .Month = 3, .Day = 31, .Hour = 2, .Minute = 30}, "2024-03-31 03:30:00"},
  };
  for (const auto& [time, text] : cases) EXPECT_EQ(FormatTime(berlin.Moment(time), berlin), text);

  const UnixMs twice = berlin.Moment({.Year = 2024, .Month = 10, .Day = 27, .Hour = 2, .Minute = 30});
  // 02:30 comes twice that night, at 00:30 and 01:30 UTC; the earlier one is taken.
  EXPECT_EQ(FormatTime(twice, TimeZone::Utc()), "2024-10-27 00:30:00");
}

TEST(TimeZoneTest, WritesMomentsWithTheirOffset) {
  // Trailing zeros of the fraction go but leading ones stay, so 50 ms is ".05". An offset of zero
  // is written as Z, even for London in winter.
  const struct {
    UnixMs Moment;
    const char* Zone;
    const char* Text;
  } cases[] = {
      {1'893'456'000'000, "UTC", "2030-01-01T00:00:00Z"},
      {1'893'456'000'500, "UTC", "2030-01-01T00:00:00.5Z"},
      {1'893'456'000'050, "Asia/Tehran", "2030-01-01T03:30:00.05+03:30"},
      {1'893'456'000'000, "America/New_York", "2029-12-31T19:00:00-05:00"},
      {1'893'456'000'000, "Europe/London", "2030-01-01T00:00:00Z"},
      {1'900'000'000'000, "Europe/London", "2030-03-17T17:46:40Z"},
      {1'905'000'000'000, "Europe/London", "2030-05-14T15:40:00+01:00"},
  };
  for (const auto& [moment, zone, text] : cases)
    EXPECT_EQ(FormatRfc3339(moment, TimeZone::Load(zone).value()), text);
}

TEST(TimeZoneTest, RefusesUnknownNames) {
  EXPECT_EQ(TimeZone::Load("Mars/Base").error().Text, "unknown time zone Mars/Base");
  // A path isn't a zone name, even if it leads to a file that exists.
  EXPECT_FALSE(TimeZone::Load("../../etc/passwd"));
  EXPECT_TRUE(TimeZone::Load("Local"));
}

}  // namespace
