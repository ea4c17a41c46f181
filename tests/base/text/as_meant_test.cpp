/*
 * Runs AsMeant over typed text: edge spaces and invisible marks go, while a mark inside a word, a
 * trailing U+200C and the layout of several lines stay.
 */
#include "base/text/as_meant.h"

#include <gtest/gtest.h>

namespace {

TEST(AsMeantTest, LeavesOutWhatNobodySaw) {
  const struct {
    const char *typed, *meant;
  } cases[] = {{"/ws ", "/ws"},
               {"\u200E\u2068 a\u200Eb\u2069\u00A0\u200F", "a\u200Eb"},
               {"\uFEFFvless://a\n", "vless://a"},
               {"\u200F", ""},
               {"علی\u200C", "علی\u200C"},
               {"  - first\n  - second\n", "  - first\n  - second\n"}};
  for (const auto& [typed, meant] : cases) EXPECT_EQ(AsMeant(typed), meant);
}

}  // namespace
