/*
 * Checks how a JSON entry keeps a date for each of its values. updated_at holds the latest date,
 * and the dates text begins with the date of all values it doesn't name, followed by name=date
 * pairs in order of name. DatesOf reads both members into a ValueDates, which SetDates writes
 * back, while DateDecision and TakeDates change the entry directly.
 */
#include "model/clients/dates.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace {

TEST(ValueDatesTest, EachValueHasItsOwn) {
  json::object entry{{"updated_at", 100}};
  DateDecision(entry, {"email"}, 200);
  // 150 is below the latest date, 200, so both values get 200 + 1 = 201 and the new decision still
  // counts as the later one.
  DateDecision(entry, {"limitIp", "totalGB"}, 150);  // by a clock that was set back
  TakeDates(entry, {"email", "tgId"}, ValueDates(120));
  EXPECT_EQ(entry,
            (json::object{{"updated_at", 201}, {"dates", "100 email=200 limitIp=201 tgId=120 totalGB=201"}}));
  const ValueDates dates = DatesOf(entry);
  EXPECT_EQ(dates.Of("email"), 200);
  EXPECT_EQ(dates.Of("comment"), 100);

  // The dates text ends at 201 and no longer fits updated_at, so it is dropped and 300 holds for
  // every value.
  entry["updated_at"] = 300;  // as an earlier version does
  EXPECT_EQ(DatesOf(entry).Of("email"), 300);
  EXPECT_EQ(DatesOf(entry).Text(), "");
}

TEST(ValueDatesTest, AnEarlierOneIsKept) {
  json::object entry{{"updated_at", 100}};
  ValueDates dates = DatesOf(entry);
  dates.Set("tgId", 30);
  SetDates(entry, dates);
  EXPECT_EQ(DatesOf(entry).Of("tgId"), 30);
  EXPECT_EQ(DatesOf(entry).Of("email"), 100);
  EXPECT_EQ(DateOf(entry), 100);
}

TEST(ValueDatesTest, TheLaterOnesAreTaken) {
  ValueDates dates(30, "10 email=30 tgId=5");
  const ValueDates other(40, "20 email=25 totalGB=40");
  EXPECT_TRUE(dates.HasLater(other));
  EXPECT_TRUE(other.HasLater(dates));
  dates.TakeLater(other);
  // The later date wins for each value: tgId has 5 against the other's general 20, becomes 20 and
  // needs no pair of its own.
  EXPECT_EQ(dates.Text(), "20 email=30 totalGB=40");
  EXPECT_FALSE(other.HasLater(dates));
  EXPECT_FALSE(ValueDates(10, "10 joined=90").HasLater(ValueDates(10))) << "no value has changed by that";
  EXPECT_EQ(ValueDates(9, "1 tgId=3 tgId=9 tgId=4").Text(), "1 tgId=9") << "as SQL adds them";
}

TEST(ValueDatesTest, ThoseOfALaterVersionAreHandedOnAndDecideNothingElse) {
  ValueDates dates(90, "10 shinyNew=90 totalGB=20");
  dates.Set("tgId", 30);
  dates.TakeLater(ValueDates(95, "10 shinyNew=80 newer_still=95"));
  EXPECT_EQ(dates.Text(), "10 newer_still=95 shinyNew=90 tgId=30 totalGB=20");
  EXPECT_EQ(ValueDates(dates.Latest(), dates.Text()).Text(), dates.Text());

  std::string many = "10 totalGB=20 a-b=90 " + std::string(33, 'x') + "=90 =90";
  for (int i = 0; i < 40; ++i) many += fmt::format(" new{}={}", i + 10, i + 50);
  ValueDates bounded(90, many);
  bounded.TakeLater(ValueDates(90, "10 other=90"));
  EXPECT_EQ(bounded.Of("email"), 10);
  EXPECT_EQ(bounded.Of("totalGB"), 20);
  // totalGB and 32 names from elsewhere make 33 pairs, so a long text can't grow without bound.
  EXPECT_EQ(std::ranges::count(bounded.Text(), '='), 33);
  EXPECT_EQ(ValueDates(bounded.Latest(), bounded.Text()).Text(), bounded.Text());
}

}  // namespace
