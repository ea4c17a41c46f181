#include "base/random.h"

#include <set>

#include <gtest/gtest.h>

namespace {

TEST(RandomTest, UsesEverySymbolAboutEquallyOften) {
  const struct {
    std::string text;
    std::size_t symbols;
  } cases[] = {{RandomText(62'000), 62}, {RandomLowerText(36'000), 36}, {RandomBytes(256'000), 256}};
  for (const auto& [text, symbols] : cases) {
    std::map<char, int> counts;
    for (const char c : text) ++counts[c];
    EXPECT_EQ(counts.size(), symbols);
    EXPECT_EQ(text.size(), 1000 * symbols);
    for (const auto& [c, count] : counts) EXPECT_TRUE(count > 750 && count < 1250) << c << ": " << count;
  }
  EXPECT_EQ(RandomLowerText(1000).find_first_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ"), std::string::npos);
}

TEST(RandomTest, StaysBelowTheLimit) {
  std::set<std::int64_t> seen;
  for (int i = 0; i < 1000; ++i) seen.insert(RandomBelow(3));
  EXPECT_EQ(seen, (std::set<std::int64_t>{0, 1, 2}));
  EXPECT_EQ(RandomBelow(1), 0);
  EXPECT_GE(RandomBelow(INT64_MAX), 0);
}

TEST(RandomTest, MakesUuidsOfVersion4) {
  const std::string uuid = NewUuid();
  ASSERT_EQ(uuid.size(), 36u);
  EXPECT_EQ(uuid[14], '4');
  EXPECT_NE(std::string("89ab").find(uuid[19]), std::string::npos);
  EXPECT_EQ(std::ranges::count(uuid, '-'), 4);
  EXPECT_NE(uuid, NewUuid());
}

}  // namespace
