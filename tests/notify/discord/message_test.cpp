/*
 * Checks how texts are cut to Discord's limits, how fields are made acceptable and which members
 * the JSON contains.
 */
#include "notify/discord/message.h"

#include <gtest/gtest.h>

#include "base/text/unicode.h"

namespace {

using notify::CleanField;
using notify::ToDiscordJson;
using notify::TruncateUnits;

std::string repeat(std::string_view text, int count) {
  std::string result;
  for (int i = 0; i < count; ++i) result += text;
  return result;
}

TEST(DiscordMessageTest, CutsTextsAsDiscordCountsThem) {
  // Four bytes, but two UTF-16 units.
  const std::string emoji = "\U0001F600";
  const struct {
    std::string Text;
    std::size_t Limit;
    std::string Cut;
  } cases[] = {
      {repeat("x", 1024), 1024, repeat("x", 1024)}, {repeat("x", 1025), 1024, repeat("x", 1021) + "..."},
      {repeat("é", 1024), 1024, repeat("é", 1024)}, {repeat(emoji, 600), 1024, repeat(emoji, 510) + "..."},
      {"\xFF\xFF\xFF\xFF\xFF", 4, "\xFF..."},
  };
  // The dots take 3 units of the limit. Of 1024 that leaves 1021, enough for 510 emoji (1020
  // units) but not for half of the next. A broken byte counts as one unit, so a limit of 4 keeps
  // one.
  for (const auto& [text, limit, cut] : cases) {
    EXPECT_EQ(TruncateUnits(text, limit), cut);
    EXPECT_LE(CountUnits(cut), limit);
  }
}

TEST(DiscordMessageTest, FillsFieldsThatWouldBeRefused) {
  const notify::EmbedField field = CleanField(" \t", " text ", true);
  EXPECT_EQ(field.Name, "-");
  EXPECT_EQ(field.Value, "text");
  EXPECT_TRUE(field.Inline);
  // 253 + 3 dots make the 256 units that a name may have.
  EXPECT_EQ(CleanField(repeat("n", 300), "", false).Name, repeat("n", 253) + "...");
}

TEST(DiscordMessageTest, WritesOnlyWhatIsSet) {
  // The broken byte becomes U+FFFD, written as EF BF BD, since JSON has to be valid UTF-8.
  EXPECT_EQ(ToDiscordJson({.Content = "a\xFF"}), "{\"content\":\"a\xEF\xBF\xBD\"}");
  EXPECT_EQ(ToDiscordJson({.Embeds = {{.Title = "t"}}}), R"({"embeds":[{"title":"t"}]})");
  EXPECT_EQ(ToDiscordJson({.Embeds = {{.Color = notify::Color::Blue,
                                       .Fields = {{"a", "b"}, {"c", "d", true}},
                                       .Footer = "f"}}}),
            R"({"embeds":[{"color":3447003,"fields":[{"name":"a","value":"b"},)"
            R"({"name":"c","value":"d","inline":true}],"footer":{"text":"f"}}]})");
}

}  // namespace
