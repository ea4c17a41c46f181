/*
 * Checks the YAML writer in two ways: against exact text, for layout and quoting, and by reading
 * back. For the latter, expectReadBack writes a document once, gives that text to Python's reader
 * and to ParseYaml, and compares both results with the document.
 */
#include <random>

#include <gtest/gtest.h>

#include "subscription/yaml/python_yaml.h"
#include "subscription/yaml/yaml.h"
#include "subscription/yaml/yaml_fixture.h"
#include "support/json.h"

namespace {

using namespace std::string_literals;
using test::WriteYaml;

// A failed parse ends only this function, not the test that called it, and leaves any later result
// uncompared.
void expectReadBack(const json::value& document) {
  const std::string yaml = WriteYaml(document);
  for (const auto& read : {test::ReadYamlWithPython(yaml), subscription::ParseYaml(yaml)}) {
    ASSERT_TRUE(read) << read.error().Text;
    EXPECT_EQ(test::Written(*read), test::Written(document));
  }
}

TEST(YamlWriter, WritesBlocksWithSortedKeys) {
  EXPECT_EQ(WriteYaml(test::Json(R"({"rules": ["MATCH,PROXY"], "Z": null, "empty": [{}, [], ""],
      "proxies": [{"port": 443, "name": "It's", "alpn": ["h2"], "opts": {"b": true, "a": 1.5}}]})")),
            R"(Z: null
empty:
  - {}
  - []
  - ''
proxies:
  - alpn:
      - h2
    name: It's
    opts:
      a: 1.5
      b: true
    port: 443
rules:
  - MATCH,PROXY
)");
}

// mihomo reads more of these as numbers than python3-yaml does, so reading back would not show it.
TEST(YamlWriter, QuotesWhatSomeReaderTakesForAnotherType) {
  for (const char* text : {"123456", "0123",  "yes",  "n",   "Off",    "~",     "1:30",  "1_000:00",
                           "0x1F",   "0o17",  ".5",   "1e5", "-1.5e3", ".inf",  "0b101", "2024-1-2T10:00",
                           "1_000",  "-0x1F", "0B11", "0_8", "-0o17",  "1_0e3", "<<",    "="})
    EXPECT_EQ(WriteYaml(text), fmt::format("'{}'\n", text));
  // Only begins like a date, yet is expected in quotes, where the inner quote is doubled.
  EXPECT_EQ(WriteYaml("2024-1-2 o'clock"), "'2024-1-2 o''clock'\n");
  // YAML 1.1 knows yes, Yes and YES as booleans, but not this mix of cases.
  EXPECT_EQ(WriteYaml("yES"), "yES\n");
  // A colon without a space after it and a hash without one before it are plain text.
  EXPECT_EQ(WriteYaml("🇩🇪 Köln|a:b#c"), "🇩🇪 Köln|a:b#c\n");
  // The byte FF is not valid UTF-8 and becomes U+FFFD. The line feed needs an escape, which only
  // double quotes offer.
  EXPECT_EQ(WriteYaml("a\xFF\n"), "\"a\uFFFD\\u000A\"\n");
}

TEST(YamlWriter, AnyStringReadsBackAsKeyAndAsValue) {
  const std::vector<std::string> pieces = {
      " ",      ":",      "#", "-",  "?",  ",",   "[",  "]", "{",    "}",      "&",      "*",
      "!",      "|",      ">", "'",  "\"", "%",   "@",  "`", "\\",   "\n",     "\r",     "\t",
      "\0"s,    "\x7f",   "a", "0",  ".",  "_",   "<<", "=", "null", "\u0085", "\u00A0", "\u2028",
      "\uFEFF", "\uFFFF", "😀", "no", "~",  "---", "e",  "+", "..."};
  // The fixed seed gives the same texts in each run, so a failure can be repeated.
  std::mt19937 random(1);
  json::object document;
  for (int round = 0; round < 4000; ++round) {
    std::string text;
    // Takes 0 to 4 pieces, so the empty string occurs too. A text drawn again replaces its earlier
    // member.
    for (int count = random() % 5; count > 0; --count) text += pieces[random() % pieces.size()];
    document[text] = round % 2 ? json::value(text) : json::array(1, json::value(text));
  }
  // YAML limits a key written without "?" to 1024 characters, which both of these exceed. The
  // inner one must also stay text despite its digits.
  document[std::string(2000, 'k')] = json::object{{std::string(2000, '1'), json::array{1, 2}}};
  expectReadBack(document);
}

// 9007199254740993 is 2^53 + 1, which a double can't hold, so it survives only as an integer.
TEST(YamlWriter, NumbersAndNestedListsReadBack) {
  expectReadBack(
      test::Json(R"([[[1, -2], [0.25, 1e-7, 1e300, 16.0]], [{"a": [[]]}, false], 9007199254740993])"));
}

}  // namespace
