#include "model/traffic/reset_periods.h"

#include <gtest/gtest.h>

#include "model/clients/client.h"

namespace {

TEST(ResetPeriodsTest, AMonthlyResetFallsOnceIntoEachMonth) {
  const struct {
    std::int64_t ResetDay;
    int Year, Month, DueOn;
  } cases[] = {{31, 2026, 3, 31}, {31, 2026, 4, 30}, {31, 2026, 2, 28}, {30, 2028, 2, 29},
               {30, 2026, 3, 30}, {0, 2026, 3, 1},   {-4, 2026, 3, 1}};
  const ResetPeriod& monthly = *std::ranges::find(ResetPeriods(), "monthly", &ResetPeriod::Name);
  for (const auto& [resetDay, year, month, dueOn] : cases)
    for (int day = 1; day <= 31; ++day)
      EXPECT_EQ(monthly.BeginsOn({year, month, day}, resetDay), day == dueOn)
          << resetDay << " on " << year << "-" << month << "-" << day;
}

TEST(ResetPeriodsTest, TheDescriptionOfTheApiNamesAll) {
  const auto field = std::ranges::find(Client::Fields(), std::string_view("trafficReset"), &Field::Json);
  for (const std::string& choice : ResetChoices())
    EXPECT_TRUE(std::string_view(field->Meaning).contains(choice)) << choice << " in client.cpp";
}

}  // namespace
