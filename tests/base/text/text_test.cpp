#include "base/text/text.h"

#include <gtest/gtest.h>

#include "base/process/version.h"
#include "base/text/unicode.h"

namespace {

TEST(TextTest, FormatsTraffic) {
  const struct {
    std::int64_t bytes;
    const char* text;
  } cases[] = {
      {0, "0.00B"}, {1023, "1023.00B"}, {1536, "1.50KB"}, {-2048, "-2048.00B"}, {INT64_MAX, "8192.00PB"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(FormatTraffic(bytes), text);
}

TEST(TextTest, Trims) {
  const struct {
    const char *text, *trimmed;
  } cases[] = {{"", ""},         {" \t\r\n\v\f", ""},
               {" a b ", "a b"}, {"\u00A0 \u3000a\u2003b\u0085\n", "a\u2003b"},
               {"\u00A0", ""},   {"à\xA0", "à\xA0"}};
  for (const auto& [text, trimmed] : cases) EXPECT_EQ(Trim(text), trimmed);

  const std::string flood = Join(std::vector<std::string>(300'000), "\u00A0");  // anybody may send it
  EXPECT_EQ(Trim(flood + "a" + flood), "a");
}

TEST(TextTest, Quotes) { EXPECT_EQ(Quoted("a\"b\\\n\x01ü"), R"("a\"b\\\n\x01ü")"); }

TEST(TextTest, SplitsAndJoins) {
  for (const char* text : {"", "a", "a,b", ",", "a,,"}) EXPECT_EQ(Join(Split(text, ','), ","), text);
  EXPECT_EQ(Split("", ',').size(), 1u);
}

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

TEST(VersionTest, ComparesThreeNumbers) {
  const struct {
    const char *a, *b;
    std::optional<int> order;
  } cases[] = {
      {"3.9.1", "v3.10.0 ", -1}, {" v3.9.1", "3.9.1", 0},
      {"10.0.0", "9.99.99", 1},  {"dev+1234", "3.9.1", {}},
      {"3.9", "3.9.0", {}},      {"3.9.1", "3.9.1.0", {}},
      {"vv1.0.0", "1.0.0", {}},  {"1.0.-1", "1.0.0", {}},
      {"1.0.x", "1.0.0", {}},    {"", "", {}},
      {"1..0", "1.0.0", {}},     {"1.0.99999999999999999999", "1.0.0", {}},
  };
  for (const auto& [a, b, order] : cases) EXPECT_EQ(version::Compare(a, b), order) << a << " " << b;
}

}  // namespace
