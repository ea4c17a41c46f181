/*
 * Checks that comments are blanked out while strings stay untouched.
 */
#include "base/json/comments.h"

#include <gtest/gtest.h>

namespace {

// Each character of a comment becomes a space and line breaks stay, so positions in the bare text
// still fit the original.
TEST(CommentsTest, GoAndLeaveAllElseInItsPlace) {
  const std::pair<const char*, const char*> cases[] = {
      {"{\"a\": 1} // b", "{\"a\": 1}     "},
      {"# a\n1", "   \n1"},
      {"[1, /* 2,\n3 */ 4]", "[1,      \n     4]"},
      {R"({"url": "http://a#b/*c*/", "quote": "\"//"})", R"({"url": "http://a#b/*c*/", "quote": "\"//"})"},
      {"1 /* without an end", "1                   "},
      {R"("without an end \)", R"("without an end \)"},
      {"1 / 2", "1 / 2"},
  };
  for (const auto& [text, bare] : cases) EXPECT_EQ(WithoutComments(text), bare);
}

}  // namespace
