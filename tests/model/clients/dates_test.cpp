#include "model/clients/dates.h"

#include <gtest/gtest.h>

namespace {

TEST(ValueDatesTest, EachValueHasItsOwn) {
  json::object entry{{"updated_at", 100}};
  DateDecision(entry, {"email"}, 200);
  DateDecision(entry, {"limitIp", "totalGB"}, 150);  // by a clock that was set back
  TakeDates(entry, {"email", "tgId"}, ValueDates(120));
  EXPECT_EQ(entry,
            (json::object{{"updated_at", 201}, {"dates", "100 email=200 limitIp=201 tgId=120 totalGB=201"}}));
  const ValueDates dates = DatesOf(entry);
  EXPECT_EQ(dates.Of("email"), 200);
  EXPECT_EQ(dates.Of("comment"), 100);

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
  EXPECT_EQ(dates.Text(), "20 email=30 totalGB=40");
  EXPECT_FALSE(other.HasLater(dates));
  EXPECT_EQ(ValueDates(9, "1 tgId=3 nothing=99 tgId=9 tgId=4").Of("tgId"), 9) << "as SQL adds them";
}

}  // namespace
