#include "base/limits/places.h"

#include <optional>

#include <gtest/gtest.h>

namespace {

TEST(PlacesTest, AreSharedFairly) {
  std::optional<Places> places(std::in_place, 3, 2);
  Places::Place first = places->Take("a");
  const Places::Place second = places->Take("a");
  EXPECT_TRUE(first && second);
  EXPECT_FALSE(places->Take("a"));
  const Places::Place other = places->Take("b");
  EXPECT_TRUE(other);
  EXPECT_FALSE(places->Take("c"));
  first = nullptr;
  EXPECT_TRUE(places->Take("c"));
  EXPECT_TRUE(places->Take("a"));
  places.reset();  // those who hold a place may outlast it
}

}  // namespace
