/*
 * Checks the keepAlive value, which is held as text because it may be a whole number or a range
 * such as 5-20. Reading JSON and checking limits are separate steps: KeepAliveFromJson accepts
 * numbers that Validate refuses. ClientRecord splits the text over a number column and a text
 * column and must put the same value together again.
 */
#include "model/clients/keep_alive.h"

#include <gtest/gtest.h>

#include "model/clients/record.h"

namespace {

TEST(KeepAliveTest, Validates) {
  constexpr const char* notWhole = "keepAlive must be an integer from 0 to 65535";
  constexpr const char* notOrdered = "keepAlive range must be ordered integers from 0 to 65535";
  constexpr const char* noRanges = "keepAlive ranges are supported only for AmneziaWG clients";
  // A dash decides which message appears: "-5" is judged as a range, not as a negative number.
  // "07", " 7" and "+7" fail because only the plain form of a number is accepted, and the twenty
  // nines are more than 64 bits hold.
  const struct {
    const char* text;
    std::string withRanges;  // "" when valid
    std::string without;
  } cases[] = {
      {"0", "", ""},
      {"65535", "", ""},
      {"65536", notWhole, notWhole},
      {"99999999999999999999", notWhole, notWhole},
      {"", notWhole, notWhole},
      {"07", notWhole, notWhole},
      {" 7", notWhole, notWhole},
      {"+7", notWhole, notWhole},
      {"5-20", "", noRanges},
      {"5-5", "", noRanges},
      {"20-5", notOrdered, noRanges},
      {"5-65536", notOrdered, noRanges},
      {"-5", notOrdered, noRanges},
      {"1-2-3", noRanges, noRanges},
  };
  // An empty answer stands for success, which lets one string column express both outcomes.
  const auto answer = [](const char* text, KeepAliveRanges ranges) {
    const auto checked = Validate({text}, ranges);
    return checked ? "" : checked.error().Text;
  };
  for (const auto& [text, withRanges, without] : cases) {
    EXPECT_EQ(answer(text, KeepAliveRanges::Allowed), withRanges) << text;
    EXPECT_EQ(answer(text, KeepAliveRanges::Refused), without) << text;
  }
}

TEST(KeepAliveTest, KeepsItsValueInJsonAndInTheRow) {
  const struct {
    const char* json;
    const char* text;
    const char* written;
    std::int64_t column;
    // Null and 0 both leave 0 in the number column. The text "0" here tells an explicit zero from
    // a value that was not given.
    const char* rangeColumn;
  } cases[] = {
      {"null", "", "0", 0, ""},
      {"0", "0", "0", 0, "0"},
      {"25", "25", "25", 25, ""},
      {R"("25")", "25", "25", 25, ""},
      {"-1", "-1", "-1", -1, ""},
      {"70000", "70000", "70000", 70000, ""},
      {R"("5-20")", "5-20", R"("5-20")", 0, "5-20"},
  };
  for (const auto& [json, text, written, column, rangeColumn] : cases) {
    const auto value = KeepAliveFromJson(json);
    ASSERT_TRUE(value) << json;
    EXPECT_EQ(value->Text, text);
    EXPECT_EQ(KeepAliveToJson(*value), std::string(written));
    ClientRecord record;
    ASSERT_TRUE(record.SetKeepAlive(*value));
    EXPECT_EQ(record.KeepAliveWhole, column) << json;
    EXPECT_EQ(record.KeepAliveRange, rangeColumn) << json;
    // Reading the row back must give the same text, also for -1 and 70000, which are outside the
    // valid range.
    EXPECT_EQ(record.KeepAlive(), *value) << json;
  }
}

TEST(KeepAliveTest, RefusesWhatIsNoKeepAlive) {
  // The number -1 can be read, but the string "-1" is taken for a range and refused.
  const struct {
    const char* json;
    const char* error;
  } cases[] = {
      {"1.5", "keepAlive must be an integer"},
      {"true", "keepAlive must be a number or an AmneziaWG range string"},
      {R"("-1")", "keepAlive range must be ordered integers from 0 to 65535"},
  };
  for (const auto& [json, error] : cases) {
    const auto value = KeepAliveFromJson(json);
    ASSERT_FALSE(value) << json;
    EXPECT_EQ(value.error().Text, error);
  }
  ClientRecord record;
  // Text that is neither a number nor a range fits neither column, so the setter fails.
  const auto set = record.SetKeepAlive({"soon"});
  ASSERT_FALSE(set);
  EXPECT_EQ(set.error().Text, R"(invalid stored keepAlive "soon")");
}

TEST(KeepAliveTest, TellsSeconds) {
  EXPECT_EQ(KeepAliveValue{"5-20"}.Seconds(), 0);
  // A range has no single number of seconds, hence 0 above, and its lower end serves as the
  // minimum.
  EXPECT_EQ(KeepAliveValue{"5-20"}.MinSeconds(), 5);
  EXPECT_EQ(KeepAliveValue{"25"}.Seconds(), 25);
  EXPECT_EQ(KeepAliveValue{"25"}.MinSeconds(), 25);
  EXPECT_EQ(KeepAliveValue{"x"}.MinSeconds(), 0);
}

}  // namespace
