/*
 * Checks the small text helpers on their edge cases: sizes, trimming of Unicode spaces, quoting,
 * splitting with joining, and AsMeant.
 */
#include "base/text/text.h"

#include <gtest/gtest.h>

namespace {

TEST(TextTest, FormatsTraffic) {
  const struct {
    std::int64_t bytes;
    const char* text;
  } cases[] = {
      {0, "0.00B"}, {1023, "1023.00B"}, {1536, "1.50KB"}, {-2048, "-2048.00B"}, {INT64_MAX, "8192.00PB"}};
  // Units step by 1024, so INT64_MAX, just under 2^63 bytes, rounds to 2^13 PB; a negative count
  // stays in bytes however large it is.
  for (const auto& [bytes, text] : cases) EXPECT_EQ(FormatTraffic(bytes), text);
}

TEST(TextTest, Trims) {
  const struct {
    const char *text, *trimmed;
  } cases[] = {{"", ""},         {" \t\r\n\v\f", ""},
               {" a b ", "a b"}, {"\u00A0 \u3000a\u2003b\u0085\n", "a\u2003b"},
               {"\u00A0", ""},   {"à\xA0", "à\xA0"}};
  for (const auto& [text, trimmed] : cases) EXPECT_EQ(Trim(text), trimmed);

  // Each side has 600,000 bytes of two-byte spaces, so a Trim that rescans the text for every
  // space would take far too long.
  const std::string flood = Join(std::vector<std::string>(300'000), "\u00A0");  // anybody may send it
  EXPECT_EQ(Trim(flood + "a" + flood), "a");
}

TEST(TextTest, Quotes) { EXPECT_EQ(Quoted("a\"b\\\n\x01ü"), R"("a\"b\\\n\x01ü")"); }

TEST(TextTest, SplitsAndJoins) {
  for (const char* text : {"", "a", "a,b", ",", "a,,"}) EXPECT_EQ(Join(Split(text, ','), ","), text);
  // An empty text is one empty piece, not zero pieces.
  EXPECT_EQ(Split("", ',').size(), 1u);
}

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
