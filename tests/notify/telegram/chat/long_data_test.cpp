/*
 * Checks when LongData forgets a text.
 */
#include "notify/telegram/chat/long_data.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace notify::telegram {
namespace {

TEST(LongDataTest, IsDroppedWhenItIsTooOld) {
  UnixMs now = 0;
  LongData data(20min, [&] { return now; });
  const std::string key = data.Keep("text");
  now = 1'200'000;
  data.DropOld();
  EXPECT_EQ(data.Find(key), "text");
  // At exactly 20 minutes, 1'200'000 ms, the text is kept. A millisecond later it may go, but only
  // DropOld removes it.
  ++now;
  EXPECT_EQ(data.Find(key), "text");
  data.DropOld();
  EXPECT_EQ(data.Find(key), std::nullopt);
}

}  // namespace
}  // namespace notify::telegram
