#include "base/result.h"

#include <gtest/gtest.h>

namespace {

constexpr ErrorKind Full;
constexpr ErrorKind Locked;

Result<std::unique_ptr<int>> store(int value) {
  if (value > 9) return FailAs(Full, "no room for {}", value);
  return std::make_unique<int>(value);
}

Result<int> storeTwice(int value) {
  const auto first = TRY(store(value));
  auto second = store(2 * value);
  if (!second) return Wrap(std::move(second).error(), "second copy of {}", value);
  return *first + **second;
}

TEST(ResultTest, ErrorsKeepTheirKindOnTheWayUp) {
  EXPECT_EQ(storeTwice(3).value(), 9);
  EXPECT_EQ(storeTwice(10).error().Text, "no room for 10");
  const Error error = storeTwice(5).error();
  EXPECT_EQ(error.Text, "second copy of 5: no room for 10");
  EXPECT_TRUE(error.Is(Full));
  EXPECT_FALSE(error.Is(Locked));
}

TEST(ResultTest, AForgottenLookThrowsTheErrorsText) {
  const auto told = [](const auto& forget) -> std::string {
    try {
      forget(Result<std::string>(Fail("no room")));
    } catch (const std::runtime_error& error) {
      return error.what();
    }
    return "nothing";
  };
  EXPECT_EQ(told([](Result<std::string> text) { (*text).clear(); }), "no room");
  EXPECT_EQ(told([](const Result<std::string>& text) { return text->size(); }), "no room");
  EXPECT_EQ(told([](Result<std::string> text) { return *std::move(text); }), "no room");
}

TEST(ResultTest, CombinedErrorsAreAllThere) {
  EXPECT_TRUE(Combine({}));
  const auto both = Combine({{"first", {&Full}}, {"second", {&Locked}}});
  ASSERT_FALSE(both);
  EXPECT_EQ(both.error().Text, "first\nsecond");
  EXPECT_TRUE(both.error().Is(Full) && both.error().Is(Locked));
}

TEST(ResultTest, AFaultStaysWithTheValueThatIsToBlame) {
  const Error taken = FailAt({"email", "taken", "ann"}, "{} is taken", "ann").value();
  EXPECT_EQ(Wrap(taken, "inbound 1").value().Fault->Param, "ann");
  EXPECT_EQ(FailAt({"name"}, taken).value().Fault->Field, "email");
  EXPECT_EQ(FailAt({"name"}, Error{"too long"}).value().Fault->Field, "name");
  EXPECT_EQ(Combine({taken, taken}).error().Fault->Field, "email");
  EXPECT_FALSE(Combine({taken, Error{"no room"}}).error().Fault);
}

}  // namespace
