/*
 * Checks that a suggested tag keeps the prefix, lowercases the name, turns separators into single
 * hyphens and falls back to the number when nothing usable is left.
 */
#include "model/links/tags.h"

#include <gtest/gtest.h>

namespace {

TEST(LinkTagsTest, KeepLettersAndNumbersOfAnyScript) {
  EXPECT_EQ(SuggestTag("sub3-", " My -- Node (2) ", 7), "sub3-my-node-2");
  EXPECT_EQ(SuggestTag("sub", "🇩🇪 ÜBER|Москва_東京²\xFF", 7), "sub-über-москва-東京²");
  EXPECT_EQ(SuggestTag("", "🚀", 7), "7");
  EXPECT_EQ(SuggestTag("-", "a", 7), "a");
}

}  // namespace
