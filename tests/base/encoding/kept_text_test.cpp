/*
 * Checks that a delta between two texts is small, and that it applies only to the right base and
 * within the size limit.
 */
#include "base/encoding/kept_text.h"

#include <gtest/gtest.h>

#include "base/random.h"

namespace {

TEST(KeptTextTest, OnlyTheDifferenceIsSent) {
  std::string text;
  for (int i = 0; i < 200'000; ++i) text += RandomText(40) + "\n";  // 8 MB without any repetition
  const KeptText kept(text);
  std::string next = text;
  // About a hundred changes, some 82,000 bytes apart, each putting seven bytes in place of three.
  for (std::size_t at = 0; at < next.size(); at += next.size() / 100) next.replace(at, 3, "changed");
  const std::string delta = kept.DeltaTo(next);
  EXPECT_LT(delta.size(), 50'000u);
  EXPECT_TRUE(kept.Apply(delta, next.size()).value() == next);
  EXPECT_FALSE(kept.Apply(delta, next.size() - 1)) << "too long";
  EXPECT_FALSE(KeptText("something else").Apply(delta, next.size()));
  EXPECT_FALSE(kept.Apply(delta.substr(0, delta.size() / 2), next.size()));
  EXPECT_FALSE(kept.Apply("", next.size()));
  // A delta to the empty text applies even with a limit of 0, though an empty delta is refused.
  EXPECT_TRUE(kept.Apply(kept.DeltaTo(""), 0).value().empty());
  EXPECT_EQ(KeptText("").Apply(KeptText("").DeltaTo("x"), 1).value(), "x");
}

}  // namespace
