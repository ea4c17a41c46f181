/*
 * Checks case mapping across alphabets, with invalid bytes passed through unchanged, and cutting
 * by bytes.
 */
#include "base/text/unicode.h"

#include <gtest/gtest.h>

namespace {

TEST(UnicodeTest, LowersEveryAlphabet) {
  const struct {
    const char *text, *lower;
  } cases[] = {
      {"Az09_ß", "az09_ß"},
      {"ÀÖ×ØÞŸ", "àö×øþÿ"},
      {"ĀāĐŽİ", "āāđži"},
      {"ΑΣΩΆ", "ασωά"},
      {"АЯЁЂӐҐ", "аяёђӑґ"},
      {"ԱՖ", "աֆ"},
      {"Ⴀა", "ⴀა"},
      {"ẞẠ", "ßạ"},
      {"𐐀", "𐐨"},
      {"漢字 🙂", "漢字 🙂"},
      {"A\xFF\xC3", "a\xFF\xC3"},
  };
  for (const auto& [text, lower] : cases) EXPECT_EQ(LowerUnicode(text), lower);
  EXPECT_EQ(UpperUnicode("iäпσ漢ßkÿ\xFF"), "IÄПΣ漢ẞKŸ\xFF");
}

// Byte 3 falls inside the four-byte emoji, so the cut moves back to byte 2.
TEST(UnicodeTest, CutsNoCharacterInTwo) { EXPECT_EQ(CutText("ab😀", 3), "ab"); }

}  // namespace
