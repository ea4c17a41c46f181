/*
 * Tests parsing, writing, slicing and comparing JSON. Parsed values can be written indented and
 * sorted, compact in their own order, or compact and sorted. Splitting instead hands out the
 * members' original bytes, for callers that must not change them. The rest checks that odd input,
 * such as broken UTF-8, deep nesting or unexpected types, gives a defined result.
 */
#include "base/json/json.h"

#include <gtest/gtest.h>

namespace {

// Writes the parsed text compactly, or gives "error" if it is no JSON.
std::string compacted(std::string_view text) {
  const auto value = ParseJson(text);
  return value ? CompactJson(*value) : "error";
}

TEST(JsonTest, WritesStoredDocumentsInOneForm) {
  const auto document =
      ParseJson(R"({"b": [1, {}, [], {"z": null, "a": true}], "B": "x", "a": {}, "": -0.5})");
  ASSERT_TRUE(document) << document.error().Text;
  const std::string written = WrittenJson(*document);
  EXPECT_EQ(written, R"({
  "": -0.5,
  "B": "x",
  "a": {},
  "b": [
    1,
    {},
    [],
    {
      "a": true,
      "z": null
    }
  ]
})");
  // Writing must be stable: reading the result and writing it again changes nothing.
  EXPECT_EQ(WrittenJson(*ParseJson(written)), written);
  EXPECT_EQ(IndentJson(CompactJson(*ParseJson(written))), written);
  EXPECT_EQ(CompactJson(*document), R"({"b":[1,{},[],{"z":null,"a":true}],"B":"x","a":{},"":-0.5})");
  // Keys are sorted by their bytes, so "B" comes before "a". CompactJson above keeps the order of
  // the input.
  EXPECT_EQ(SortedJson(*document), R"({"":-0.5,"B":"x","a":{},"b":[1,{},[],{"a":true,"z":null}]})");
}

// The signs <, > and & and the separators U+2028 and U+2029 are escaped too, so the text can stand
// inside HTML or a script. Broken UTF-8 yields one U+FFFD for each bad byte, here three for an
// overlong "\xE0\x80\x80".
TEST(JsonTest, EscapesTexts) {
  const struct {
    std::string text;
    const char* written;
  } cases[] = {
      {"plain ü 漢 🙂 \x7F/'", "plain ü 漢 🙂 \x7F/'"},
      {"\"\\\n\r\t\b\f", R"(\"\\\n\r\t\b\f)"},
      {std::string("\0\x1F", 2), R"(\u0000\u001f)"},
      {"<a>&\u2028\u2029", R"(\u003ca\u003e\u0026\u2028\u2029)"},
      {"\xFFz\xC3", "\uFFFDz\uFFFD"},  // no UTF-8 at all, cut short
      {"\xC0\x80 \xE0\x80\x80", "\uFFFD\uFFFD \uFFFD\uFFFD\uFFFD"},  // longer than needed
      {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},  // half a surrogate pair
  };
  for (const auto& [text, written] : cases) {
    std::string result;
    AppendJsonString(result, text);
    EXPECT_EQ(result, fmt::format("\"{}\"", written));
  }
  EXPECT_EQ(compacted("\"\xFF\""), "\"\uFFFD\"");
  // The two escaped halves of a surrogate pair become one character.
  EXPECT_EQ(compacted(R"("\ud83d\ude42\/")"), "\"🙂/\"");
}

// Integers stay exact over the signed and unsigned 64-bit ranges. Fractions that are whole numbers
// lose their point or exponent, so 1.5E3 becomes 1500.
TEST(JsonTest, KeepsNumbers) {
  const struct {
    const char *read, *written;
  } cases[] = {
      {"9223372036854775807", "9223372036854775807"},
      {"-9223372036854775808", "-9223372036854775808"},
      {"18446744073709551615", "18446744073709551615"},
      {"5.0", "5"},
      {"1.5E3", "1500"},
      {"9e18", "9000000000000000000"},
      {"-0.0", "0"},
      {"0.1", "0.1"},
      {"1.7976931348623157e308", "1.7976931348623157e+308"},
      {"0.30000000000000004", "0.30000000000000004"},
  };
  for (const auto& [read, written] : cases) EXPECT_EQ(compacted(read), written);
}

TEST(JsonTest, RefusesWhatIsNoJson) {
  for (const char* text : {"", " ", "{", "[1,]", "{\"a\":1,}", "{a:1}", "'a'", "01", "1 2", "nul", "\"a\nb\"",
                           "[1]]", "NaN", "// comment\n1"}) {
    EXPECT_FALSE(ParseJson(text)) << text;
    EXPECT_FALSE(CheckJson(text)) << text;
  }
  EXPECT_FALSE(ParseJsonObject("[]"));
  const std::string deep = std::string(400, '[') + std::string(400, ']');
  EXPECT_EQ(compacted(deep), deep);
  // Nesting has a limit somewhere above 400. Without one, a recursive parser would use up its
  // stack on this input.
  const std::string bottomless(1'000'000, '[');
  EXPECT_FALSE(ParseJson(bottomless));
  EXPECT_FALSE(SplitJsonArray(bottomless));
}

TEST(JsonTest, SlicesKeepTheirBytes) {
  const auto members = SplitJsonObject(R"( {"a\u0062" : {"x" : [1 , "}]\"" ]} , "n":  1.50e1,"s":"{" } )");
  ASSERT_TRUE(members) << members.error().Text;
  std::string told;
  for (const auto& [key, value] : *members) told += fmt::format("{}={};", key, value);
  EXPECT_EQ(told, R"(ab={"x" : [1 , "}]\"" ]};n=1.50e1;s="{";)");

  const auto elements = SplitJsonArray("[ 1,[2 , 3] ,\"]\",{} ]");
  ASSERT_TRUE(elements) << elements.error().Text;
  EXPECT_EQ(fmt::format("{}", fmt::join(*elements, "|")), R"(1|[2 , 3]|"]"|{})");
  EXPECT_TRUE(SplitJsonArray("[]")->empty());
  EXPECT_FALSE(SplitJsonArray("{}"));
  EXPECT_FALSE(SplitJsonObject("[]"));
}

// 18446744073709551615 and -1 have the same 64 bits, and 9007199254740993 turns into its neighbour
// as a double, so neither a cast nor a conversion to double would do. A missing member differs
// from null.
TEST(JsonTest, ComparesByValue) {
  const struct {
    const char *a, *b;
    bool equal;
  } cases[] = {
      {"5", "5.0", true},
      {"18446744073709551615", "-1", false},
      {"9007199254740993", "9007199254740992", false},
      {R"({"a":1,"b":[1,2]})", R"({"b":[1.0,2],"a":1})", true},
      {R"({"a":1})", R"({"a":1,"b":null})", false},
      {R"({"a":null})", R"({"b":null})", false},
      {"[1,2]", "[2,1]", false},
      {"[1,2]", "[1,2,3]", false},
      {"\"1\"", "1", false},
      {"null", "false", false},
  };
  for (const auto& [a, b, equal] : cases) EXPECT_EQ(EqualJson(*ParseJson(a), *ParseJson(b)), equal) << a << b;
}

// A missing key or a value of another type gives an empty text or a null pointer, so callers can
// look things up without checking the shape first.
TEST(JsonTest, LookUpsSurviveAnyShape) {
  const json::value value = *ParseJson(R"({"o":{"a":[1]},"t":"text","n":null})");
  EXPECT_EQ(FindText(value, "t"), "text");
  EXPECT_EQ(FindText(value, "o"), "");
  EXPECT_EQ(FindObject(value, "t"), nullptr);
  EXPECT_EQ(FindArray(value, "missing"), nullptr);
  EXPECT_EQ(FindArray(*FindObject(value, "o"), "a")->size(), 1u);
  const json::value number = 5;
  EXPECT_EQ(FindMember(number, "t"), nullptr);
}

}  // namespace
