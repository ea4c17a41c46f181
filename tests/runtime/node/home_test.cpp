#include "runtime/node/home.h"

#include <gtest/gtest.h>

namespace {

TEST(HomeTest, ACopyIsAwayInAnotherFolderOrWithoutAnyOfTheKnownCards) {
  const struct {
    const char* Home;
    const char* Here;
    bool IsAway;
  } cases[] = {
      {"", "/a\nfirst", false},  // of an earlier version
      {"/a\nfirst", "/a\nfirst", false},
      {"/a\nfirst", "/b\nfirst", true},
      {"/a\nfirst", "/a\nsecond", true},
      {"/a\nfirst", "/a", true},
      {"/a\nfirst\nsecond", "/a\nthird\nsecond", false},  // one was replaced
      {"/a", "/a\nfirst", false},  // a container that has got a card
  };
  for (const auto& [home, here, isAway] : cases) EXPECT_EQ(runtime::IsAwayFrom(home, here), isAway) << here;
  EXPECT_FALSE(runtime::IsAwayFrom(runtime::HomeIn("/a/b/../c"), runtime::HomeIn("/a/c")));
}

}  // namespace
