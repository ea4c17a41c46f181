/*
 * Checks the text encodings against fixed pairs: Base64 and hex in both directions, with refusals,
 * then URL and HTML escaping. Broken Base64 and hex give an error, while UrlDecode has no failure
 * and passes malformed escapes through.
 */
#include "base/encoding/encoding.h"

#include <gtest/gtest.h>

namespace {

std::string orError(const Result<std::string>& result) { return result ? *result : "error"; }

// Base64DecodeAny must find the form by itself, while Base64Decode is strict about alphabet and
// padding.
TEST(EncodingTest, Base64) {
  using enum Base64;
  const struct {
    std::string bytes, text;
    Base64 form;
  } cases[] = {
      {"", "", Standard},
      {"f", "Zg==", Standard},
      {"fo", "Zm8=", Standard},
      {"foo", "Zm9v", Standard},
      {"foob", "Zm9vYg", Unpadded},
      {"\xfb\xff\xfe", "+//+", Standard},
      {"\xfb\xff\xfe", "-__-", Url},
      {"\xfb\xff", "-_8=", Url},
      {"\xfb\xff", "-_8", UrlUnpadded},
      {std::string("\0\0", 2), "AAA=", Standard},
  };
  for (const auto& [bytes, text, form] : cases) {
    EXPECT_EQ(Base64Encode(bytes, form), text);
    EXPECT_EQ(orError(Base64Decode(text, form)), bytes) << text;
    EXPECT_EQ(orError(Base64DecodeAny(text)), bytes) << text;
  }
  for (const char* wrong : {"Zg", "Zg=", "Zg===", "Z===", "Zg==Zg==", "Z", "=", "-_8=", "Zm 9v", "Zm9v="})
    EXPECT_EQ(orError(Base64Decode(wrong)), "error") << wrong;
  EXPECT_EQ(orError(Base64Decode("Zg==", Unpadded)), "error");
  // Line breaks between the groups are skipped, unlike the space refused above: "Zm9v" gives "foo"
  // and "Zg==" gives "f".
  EXPECT_EQ(orError(Base64Decode("Zm9v\r\nZg==\n")), "foof");
}

TEST(EncodingTest, Hex) {
  EXPECT_EQ(HexEncode(std::string("\0\x1f\xff", 3)), "001fff");
  EXPECT_EQ(orError(HexDecode("001fFF")), std::string("\0\x1f\xff", 3));
  for (const char* wrong : {"0", "0g", "0x", " 0"}) EXPECT_EQ(orError(HexDecode(wrong)), "error") << wrong;
  // The view ends after "001", but an "f" lies behind it in memory. A decoder that read pairs
  // without checking the length would accept it.
  EXPECT_EQ(orError(HexDecode(std::string_view("001f").substr(0, 3))), "error");  // a digit follows the text
}

// "%zz" stays as it is while the "%41" after it still becomes "A", and "+" doesn't turn into a
// space.
TEST(EncodingTest, Url) {
  EXPECT_EQ(UrlEncode("a b/ü~+%"), "a%20b%2F%C3%BC~%2B%25");
  const struct {
    const char *text, *decoded;
  } cases[] = {{"a%20b", "a b"}, {"%C3%bc", "ü"},    {"100%", "100%"},
               {"%4", "%4"},     {"%zz%41", "%zzA"}, {"+", "+"}};
  for (const auto& [text, decoded] : cases) EXPECT_EQ(UrlDecode(text), decoded);
}

TEST(EncodingTest, Html) {
  EXPECT_EQ(EscapeHtml(R"(<a href="x">'&'</a>)"), "&lt;a href=&#34;x&#34;&gt;&#39;&amp;&#39;&lt;/a&gt;");
}

}  // namespace
